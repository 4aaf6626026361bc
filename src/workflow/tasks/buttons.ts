import { getClassFromString } from '../../foundation/names/names.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { error } from '../../foundation/util/log.ts';
import { isSecondHalf } from '../../platform/widgets/double-taps.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import type { SurfaceButton } from '../../surfaces/container.ts';
import { endsBehind, flowsFrom, needsNobody } from '../process/way.ts';
import { isErrorStep, type WorkflowData } from '../state/types.ts';
import { showBusy } from './busy.ts';

/** A button of a step. A tap makes a command of its class, which gets the button itself as parameters. */
export interface StepButton extends SurfaceButton {
  /** The element that the button's flow leads to. */
  cmdId: string;
  className: string;
  isNested?: string;
  nestedStoreDestination?: string;
  nestedStoreSource?: string;
  removeOnClick?: string;
}

interface Labels {
  RightButtonText?: unknown;
  LeftButtonText?: unknown;
}

const textOr = (text: unknown, usual: string) => (typeof text === 'string' && text ? text : usual);

/** A button's id is also a class of its element, and a blank would make two of it. */
const idOf = (text: string) => `WFS_Button_${text.replace(/\s/g, '_')}_${getGuid()}`;

export const backButton = (cmdId: string, text: string): StepButton => ({
  cmdId,
  className: 'Qel.Cookbook.Action.Back',
  icon: 'chevron-left',
  location: 'left',
  Name: text,
  id: `WFS_Button_Back${getGuid()}`,
});

/** The buttons of the current step; `canGoBack` says whether the user was asked something before. */
export function buttonsOf(data: WorkflowData, canGoBack: boolean, labels: Labels): StepButton[] {
  const isError = isErrorStep(data);
  const { isNested, nestedStoreDestination, nestedStoreSource } = data.passedParams;
  const flows: [id: string, target: string][] = flowsFrom(data, data.wfsID).map(([id, flow]) => [
    id,
    flow.targetRef,
  ]);
  // Also where nothing follows there is a way on, or a message.
  if (flows.length === 0) flows.push(['', '']);
  return flows.flatMap(([flowId, cmdId]) => {
    const back = canGoBack
      ? [backButton(cmdId, isError ? 'Back' : textOr(labels.LeftButtonText, 'Back'))]
      : [];
    if (isError) return back;
    const isEnd = endsBehind(data, flowId);
    const isLast = isEnd || needsNobody(data, flowId);
    const text = textOr(labels.RightButtonText, isLast ? 'Finish' : 'Next');
    const forward: StepButton = {
      cmdId,
      className: `Qel.Cookbook.Action.${isEnd ? 'Finish' : 'Next'}`,
      icon: isLast ? 'check' : 'chevron-right',
      location: 'right',
      Name: text,
      id: idOf(text),
      isNested,
      nestedStoreDestination,
      nestedStoreSource,
    };
    return [forward, ...back];
  });
}

/** Has each button, wherever it shows, run its command. `callback` hears of the command before that. */
export function handleButton(
  buttons: readonly StepButton[] | null | undefined,
  context: unknown,
  callback?: (command: any, className: string) => void,
): void {
  for (const button of buttons ?? []) {
    if (!button.id) continue;
    for (const element of document.querySelectorAll<HTMLElement>(`.${CSS.escape(button.id)}`)) {
      element.addEventListener('click', (event) => {
        // The next step has its buttons in the same place.
        if (element.getAttribute('aria-disabled') === 'true' || isSecondHalf(event)) return;
        const Action = getClassFromString(button.className);
        if (!Action) return;
        const command = new Action(button, context);
        if (String(button.removeOnClick).toLowerCase() !== 'false') callback?.(command, button.className);
        if (command.executionComplete) showBusy(element, command.executionComplete);
        try {
          command.exec();
        } catch (failure) {
          error(failure);
          showToast('This step could not be closed. What you entered is still here.');
        }
      });
    }
  }
}
