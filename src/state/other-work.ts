import { StoreManager } from '../foundation/store/store-manager.ts';

/**
 * Calls back when somebody opens a list, begins to work on the map, or gets to a step of a workflow. On a slow line the answer to what he
 * has asked for before is still on its way: it must neither cover the one nor move the other away.
 */
export function whenOtherWorkBegins(callback: () => void): void {
  StoreManager.subscribe('QEL.OVV.SidePanel.panels', (panels) => {
    if (Object.values(panels ?? {}).at(-1)?.options?.isWaiting) callback();
  });
  StoreManager.subscribe('QEL.OVV.DrawingBar.isShown', (isShown) => {
    if (isShown) callback();
  });
  StoreManager.subscribe('QEL.GC.WorkflowPanel.workflowPanels', (panels) => {
    if (Array.isArray(panels) && panels.some(({ isHidden }) => !isHidden)) callback();
  });
}
