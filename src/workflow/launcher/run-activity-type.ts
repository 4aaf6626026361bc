import { QelEvent } from '../../foundation/events/event.ts';
import { dispatch } from '../../foundation/store/store-manager.ts';
import { closeCommandMenu } from '../../panels/command-menu/actions.ts';
import type { CommandContext } from '../../state/application-context.ts';
import type { Table } from '../process/process-file.ts';
import { getCurrentState } from '../state/current-state.ts';
import { StartWrapper } from './start-wrapper.ts';

/** How the workflow of an activity type ended. */
interface ActivityEvent {
  /** The key of the activity type, once its workflow is finished. */
  passedEvent?: string;
  /** Why it could not be started. */
  error?: string;
}

/** Keys come from tables that others fill in, and name a file. */
const LEAVES_FOLDER = /(^|[\\/])\.\.([\\/]|$)/;

/** Starts the workflow of an activity type: a file that bears its key. Within another workflow it is nested there. */
export class RunActivityType {
  readonly executed = new QelEvent<ActivityEvent>();

  constructor(
    private readonly params: Table,
    private readonly context?: CommandContext,
    private readonly label?: string,
  ) {}

  exec(recordSet?: unknown): void {
    const { atKeyValue, ConnectionId, ResourceName } = this.params;
    if (LEAVES_FOLDER.test(String(atKeyValue))) {
      this.executed._notify({ error: `There is no activity type "${atKeyValue}".` });
      return;
    }
    const start = new StartWrapper(
      {
        ConnectionId,
        ResourceName,
        fileName: `$(PRODUCTION)/Workflows/${atKeyValue}.xml`,
        showConfirmation: 'true',
        ...(getCurrentState() && { isNested: 'true' }),
      },
      this.context,
      this.label,
    );
    start.ended.addCallback(({ isFinished, error }) => {
      // The menu from which it was chosen has done its work.
      if (isFinished) dispatch(closeCommandMenu());
      this.executed._notify(isFinished ? { passedEvent: atKeyValue } : { error });
    });
    start.exec(recordSet);
  }
}
