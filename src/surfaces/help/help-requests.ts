/** Asks for a help icon. */
export interface HelpRequest {
  /** Whether the icon stands where such icons usually stand. */
  defaultPosition: boolean;
  /** Further classes of the icon. */
  customClasses: string;
  /** Id of the element that gets the icon. */
  surfaceId: string;
  /** The element itself, where no id is given. */
  surface?: Element | ArrayLike<Element> | null;
  /** The name under which the help file keeps the text. */
  name: string;
  /** Whether a balloon is made anew at each tap. */
  reInit: boolean;
  value: string;
  /** The help file has the last word on it. */
  type: string;
  /** Whether there is a text. */
  helpFound?: boolean;
}

/** Somebody has touched a help icon. */
export interface HelpClick {
  sender?: unknown;
  /** What holds the icon. */
  surface?: Element | ArrayLike<Element> | null;
  name: string;
  reInit?: boolean;
  balloonParams?: object;
}

export function firstElement(place: Element | ArrayLike<Element> | null | undefined): Element | undefined {
  return place instanceof Element ? place : (place?.[0] ?? undefined);
}
