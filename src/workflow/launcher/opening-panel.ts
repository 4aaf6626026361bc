import type { SurfaceContainer } from '../../surfaces/container.ts';
import { SurfaceContainerFactory } from '../../surfaces/container-factory.ts';

/** Milliseconds within which most workflows are there, so that nothing needs to stand in for them. */
const QUIET_TIME = 150;

/**
 * Opens a panel that says "Loading..." in the place of the first step, as long as that needs its process from a slow line. Gives the
 * function that takes it away. `onClose` hears that the user hasn't waited for it.
 */
export function showOpening(title: string | undefined, onClose: () => void): () => void {
  let panel: SurfaceContainer | undefined;
  const timer = setTimeout(() => {
    const options = { title, onCloseCallback: onClose };
    new SurfaceContainerFactory().createSurfaceContainer(
      { surfaceContainerType: 'workflowpanel', options },
      (container) => {
        panel = container;
        container?.render(document.createElement('div'), () => container.show());
      },
    );
  }, QUIET_TIME);
  return () => {
    clearTimeout(timer);
    panel?.remove();
  };
}
