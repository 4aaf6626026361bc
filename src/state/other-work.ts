import { StoreManager } from '../foundation/store/store-manager.ts';

const readLists = StoreManager.reader('QEL.OVV.SidePanel.panels');
const readSteps = StoreManager.reader('QEL.GC.WorkflowPanel.workflowPanels');

/** The records of the newest list, while they are awaited. The answer to another list changes the panels too. */
function awaitedRecords(): unknown {
  const { options, recordSet } = Object.values(readLists() ?? {}).at(-1) ?? {};
  return options?.isWaiting && recordSet;
}

/** Tells the step of a workflow that is on show from others. Its parts may come late. */
function shownStep(): unknown {
  const steps = readSteps();
  const shown = Array.isArray(steps) ? steps.findLast(({ isHidden }) => !isHidden) : undefined;
  return shown?.panelKey ?? shown?.id;
}

/**
 * Calls back when somebody opens a list, begins to work on the map, or gets to a step of a workflow. On a slow line the answer to what he
 * has asked for before is still on its way: it must neither cover the one nor move the other away.
 */
export function whenOtherWorkBegins(callback: () => void): void {
  for (const find of [awaitedRecords, StoreManager.reader('QEL.OVV.DrawingBar.isShown'), shownStep]) {
    StoreManager.subscribe<unknown>(find, (found) => {
      if (found) callback();
    });
  }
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
