/** A position of the device, as every listener of a position source gets it. Read-only: all get the same record. */
export interface PositionFix {
  coords: {
    latitude: number;
    longitude: number;
    /** Radius of the uncertainty in metres. */
    accuracy: number;
    /** Degrees clockwise from north. */
    heading?: number | null;
    [more: string]: any;
  };
  /** Milliseconds since 1970. */
  timestamp: number;
  /** True for the fix that stands in until the device has answered: nobody is at that place. */
  isPlaceholder?: boolean;
}

/** Whether the device is really there. */
export function isRealFix(fix: PositionFix | null | undefined): fix is PositionFix {
  return fix != null && fix.isPlaceholder !== true;
}
