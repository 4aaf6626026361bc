import { findPlugin, MissingAbilityError } from './runtime.ts';

export function canCaptureAudio(): boolean {
  return Boolean(findPlugin('navigator.device.capture'));
}

/** Lets the user record one clip with the phone's own recorder; gives the file's path. 0 seconds mean no limit. */
export function captureAudio(seconds: number): Promise<string> {
  const plugin = findPlugin('navigator.device.capture');
  if (!plugin) return Promise.reject(new MissingAbilityError('audio capture'));
  return new Promise((resolve, reject) => {
    plugin.captureAudio(
      (files: { fullPath: string }[]) => resolve(files[0].fullPath),
      (failure: any) => reject(new Error(`No audio was captured (code ${failure?.code ?? failure}).`)),
      seconds > 0 ? { limit: 1, duration: seconds } : { limit: 1 },
    );
  });
}

/** A recording into one file, controlled by the app. */
export interface AudioRecording {
  start(): void;
  /** The recording is complete only when its `onComplete` is called. */
  stop(): void;
  /** Frees the recorder; nothing can be done with the recording afterwards. */
  release(): void;
}

export function canRecordAudio(): boolean {
  return Boolean(findPlugin('Media'));
}

export function openRecording(
  location: string,
  onComplete: () => void,
  onFailure: (failure: { code: number; message?: string }) => void,
): AudioRecording {
  const Media = findPlugin('Media');
  if (!Media) throw new MissingAbilityError('audio recorder');
  const media = new Media(location, onComplete, onFailure);
  return {
    start: () => media.startRecord(),
    stop: () => media.stopRecord(),
    release: () => media.release(),
  };
}
