/*
 * Tests a field with a script that comes from a connection and is then kept compiled in the
 * instance. The constructor settles connection and path and starts the first load. Validate uses
 * the kept script, or loads again while there is none. Both ways lead to run, which passes empty
 * fields, fills the form's values into the parameters and hands on what the script returns.
 * Failures of loading or running are logged and answered with false.
 */
import { errorMessage, serviceErrorOf } from '../../foundation/connection/types.ts';
import { error } from '../../foundation/util/log.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import { compileScript, loadScriptHost } from '../../platform/scripts/script-host.ts';
import { formConnection, getFormFile } from '../definition/form-connection.ts';
import { resolveAliases } from '../state/aliases.ts';
import type { FieldValues } from '../state/types.ts';
import { isEmpty } from './read-value.ts';
import type { Validator, ValidatorAnswer } from './types.ts';

type CompiledScript = ReturnType<typeof compileScript>;

interface ScriptParameters {
  File?: string;
  ConnectionId?: string;
  Message?: string;
  applicationObjects?: any;
  [name: string]: any;
}

const PREFIX = "'Script' Validator Error: ";

/** Without it, the user would look for a mistake in an answer that nobody has read. */
const UNCHECKED = 'This could not be checked. Try again when the connection is better.';

/** Runs a script that is kept on the data service. It is fetched once, from the moment the form is read. */
export class Script implements Validator {
  private readonly params: ScriptParameters;
  private readonly connectionId: string;
  private readonly file: string;
  private script: CompiledScript | undefined;

  constructor(params: ScriptParameters = {}) {
    this.connectionId = params.ConnectionId || 'MX';
    const connection = formConnection(this.connectionId);
    if (!params.File) throw new Error(`${PREFIX}the parameter "File" is missing`);
    if (!connection) throw new Error(`${PREFIX}there is no connection "${this.connectionId}"`);
    this.params = params;
    this.file = resolveFolderAliases(params.File, connection, params.applicationObjects);
    // Only a head start: a failure here is logged and leaves the script unset, so that a later
    // validate fetches it anew.
    this.load().then(
      (script) => {
        if (!script) error(`${PREFIX}could not find validation script`);
      },
      (failure) =>
        error(
          `Could not get the Script Validator: ${errorMessage(failure) || 'Could not find script file.'}`,
        ),
    );
  }

  validate(dictionary: Readonly<FieldValues>, fieldName: string, callback: ValidatorAnswer): void {
    if (typeof callback !== 'function') {
      error(`${PREFIX}callback is not a function`);
      return;
    }
    if (!dictionary || !fieldName) {
      error(`${PREFIX}there is no field to validate`);
      callback(false);
      return;
    }
    if (this.script) {
      this.run(this.script, dictionary, fieldName, callback);
      return;
    }
    // The failure handler is the second argument and not a later catch, so that an error thrown by
    // the callback in the first one doesn't lead to a second answer.
    this.load().then(
      (script) => {
        if (script) this.run(script, dictionary, fieldName, callback);
        else {
          error(`${PREFIX}Validator script is undefined or not a function`);
          callback(false);
        }
      },
      (failure) => {
        error(`${PREFIX}${errorMessage(failure) || 'Cannot find external validator script'}`);
        callback(false, UNCHECKED);
      },
    );
  }

  /** Gives nothing when the file is empty or can't be read as a script; fails when there is no answer. */
  private async load(): Promise<CompiledScript | undefined> {
    const fetched = new Promise<unknown>((resolve, reject) => {
      getFormFile(this.connectionId, { file: this.file }, resolve, reject);
    });
    // Both go on side by side, but compiling has to wait for the host. If either fails, validate
    // answers that the value could not be checked.
    const [text] = await Promise.all([fetched, loadScriptHost()]);
    if (typeof text !== 'string' || !text.trim()) return undefined;
    try {
      this.script = compileScript(text, ['dictionary', 'fieldName', 'params'], {
        name: this.file,
        form: 'body',
      });
    } catch (failure) {
      error(failure);
      return undefined;
    }
    return this.script;
  }

  private run(
    script: CompiledScript,
    dictionary: Readonly<FieldValues>,
    fieldName: string,
    callback: ValidatorAnswer,
  ): void {
    // Null, undefined and an empty text pass without the script; 0 and false go to it.
    if (isEmpty(dictionary[fieldName])) {
      callback(true);
      return;
    }
    // A copy, since the loop overwrites its entries: with B as x, the message "Not $(B)" becomes
    // "Not x" for this run, while the kept parameters still hold the alias for the next one.
    const params: ScriptParameters = { ConnectionId: 'MX', ...this.params };
    for (const [name, value] of Object.entries(params)) {
      if (name === 'File' || name === 'ConnectionId' || typeof value !== 'string' || !value) continue;
      params[name] = resolveAliases({ str: value, dataObj: dictionary });
    }
    let isValid: unknown = false;
    try {
      isValid = script.run(dictionary, fieldName, params);
    } catch (failure) {
      error(`${PREFIX}${serviceErrorOf(failure)?.message ?? 'Error occurred while running validator.'}`);
      error(failure);
    }
    // Stands outside the try, so that an error in the callback isn't taken for one of the script.
    // The message goes along even with a pass.
    callback(isValid, params.Message);
  }
}
