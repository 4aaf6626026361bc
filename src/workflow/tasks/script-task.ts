/*
 * Evaluates the script text of the step and turns what it passes to `callback` into the step's
 * outcome. The call has to come before the evaluation returns; otherwise the step reports a
 * failure.
 */
import { errorMessage } from '../../foundation/connection/types.ts';
import { error } from '../../foundation/util/log.ts';
import { evaluate, live } from '../../platform/scripts/script-host.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { recordsIn } from './command-task.ts';
import { type Outcome, ServiceTask } from './service-task.ts';

/** Runs a script of the process file over the step's records. */
export class ExternalScriptWrapper extends ServiceTask {
  protected override readonly surfaceName = 'ServiceTask_ScriptWrapper';

  protected override work(recordSet: RecordSet | undefined, report: (outcome: Outcome) => void): void {
    const params = this._params;
    const script = params.Script || params.script;
    // Both `true` and "True" give the script the whole record set; anything else, also a missing
    // value, gives it the first record alone.
    const wantsAll = String(params.UseRecordSet).toLowerCase() === 'true';
    const registry = this.context?.applicationObjects;
    let isDone = false;
    const callback = (value: unknown) => {
      isDone = true;
      // Where the value holds no records, the step's own set goes on.
      const result = recordsIn(value) ?? recordSet;
      this.commandExecuted._notify(result);
      report({ result });
    };
    const inputs = {
      record: wantsAll ? recordSet : recordSet?.getByIndex(0),
      params,
      applicationObjects: registry && live(registry, ['getObjectByName']),
      widgets: {},
      callback,
    };
    try {
      evaluate(String(script ?? ''), inputs, { form: 'body' });
      // Nothing of a script goes on after its end.
      if (!isDone) report({ failure: 'This step has not told how it ended.' });
    } catch (failure) {
      error(failure);
      // After `callback` has run, a later error is only logged and the reported result stands.
      if (!isDone) report({ failure: `This step failed: ${errorMessage(failure)}` });
    }
  }
}
