let location: string | undefined;

/**
 * A phone may end the app while its camera is open. The picture then comes with the first return to the app, told once: somebody
 * has to listen from the beginning.
 */
export function expectPendingPicture(): void {
  document.addEventListener('resume', (event) => {
    const { pluginServiceName, pluginStatus, result } = (event as any).pendingResult ?? {};
    if (pluginServiceName === 'Camera' && pluginStatus === 'OK' && typeof result === 'string') {
      location = result;
    }
  });
}

/** Gives the location of such a picture to the one who has asked for it. */
export function takePendingPicture(): string | undefined {
  const picture = location;
  location = undefined;
  return picture;
}
