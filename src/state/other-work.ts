import { StoreManager } from '../foundation/store/store-manager.ts';

/** Tells the step of a workflow that is on show from others. Its parts may come late. */
function shownStep(panels: unknown = StoreManager.get('QEL.GC.WorkflowPanel.workflowPanels')): unknown {
  const shown = Array.isArray(panels) ? panels.findLast(({ isHidden }) => !isHidden) : undefined;
  return shown?.panelKey ?? shown?.id;
}

/**
 * Calls back when somebody opens a list, begins to work on the map, or gets to a step of a workflow. On a slow line the answer to what he
 * has asked for before is still on its way: it must neither cover the one nor move the other away.
 */
export function whenOtherWorkBegins(callback: () => void): void {
  let awaited: unknown;
  StoreManager.subscribe('QEL.OVV.SidePanel.panels', (panels) => {
    const { options, recordSet } = Object.values(panels ?? {}).at(-1) ?? {};
    // The answer to another list changes the panels too.
    if (!options?.isWaiting || recordSet === awaited) return;
    awaited = recordSet;
    callback();
  });
  StoreManager.subscribe('QEL.OVV.DrawingBar.isShown', (isShown) => {
    if (isShown) callback();
  });
  let step = shownStep();
  StoreManager.subscribe('QEL.GC.WorkflowPanel.workflowPanels', (panels) => {
    const former = step;
    step = shownStep(panels);
    if (step && step !== former) callback();
  });
}

let begun = 0;
let isCounting = false;

const shownRecord = () => StoreManager.get('QEL.OVV.DetailPanel.recordSet')?.getByIndex(0)?.getKey();

/** Tells from now on whether whoever has asked for something still waits for it: he has neither begun other work nor left the card. */
export function followWork(): () => boolean {
  if (!isCounting) whenOtherWorkBegins(() => begun++);
  isCounting = true;
  const [own, record] = [begun, shownRecord()];
  return () => begun === own && shownRecord() === record;
}
