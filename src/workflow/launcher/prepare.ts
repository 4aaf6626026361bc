/*
 * Fetches ahead of time what a workflow will ask for, and reads process files both for this and
 * for the start itself. `prepareWorkflow` first requests the layer descriptions that it can name
 * at once, then awaits the process, walks its steps down through nested transactions, and requests
 * their layers and forms. The set of keys, shared by all calls, keeps a file from being prepared
 * twice on one connection; a failed read gives its key back.
 */
import { getFormFile } from '../../forms/definition/form-connection.ts';
import { isWebAddress } from '../../foundation/connection/addresses.ts';
import type { IConnection } from '../../foundation/connection/types.ts';
import { listOf } from '../../foundation/connection/types.ts';
import { Qel } from '../../foundation/names/names.ts';
import { Connections, fetchFromAddress, fileConnection } from '../../foundation/registries/connections.ts';
import { ResolveAliases } from '../../foundation/util/aliases.ts';
import { debug } from '../../foundation/util/log.ts';
import { Resource } from '../../resources/resource.ts';
import { findProcess, type ProcessElement, parametersOf, type Table } from '../process/process-file.ts';
import { ERROR_RESOURCE } from '../state/make-task.ts';

/** Reads a process file, given by its path on the data service or by a whole address. */
export function readProcessFile(connection: IConnection, file: string): Promise<ProcessElement> {
  return new Promise<unknown>((resolve, reject) => {
    if (isWebAddress(file)) fetchFromAddress(connection, file, resolve, reject);
    else connection.getFile({ file, outputFormat: 'XML' }, resolve, reject);
  }).then(findProcess);
}

/** The parameters of all steps, also of those in nested processes. */
function stepsOf(process: ProcessElement, resolve: (text: string) => unknown): Table[] {
  const { task, serviceTask, transaction } = process;
  // A transaction counts as a step itself; the steps inside it are added below.
  const own = [task, serviceTask, transaction].flatMap((elements) => listOf<ProcessElement>(elements));
  return [
    ...own.map((element) => parametersOf(element, resolve)),
    ...listOf<ProcessElement>(transaction).flatMap((nested) => stepsOf(nested, resolve)),
  ];
}

const ignore = () => {};

const prepared = new Set<string>();

/** Fetches what a workflow will need, once: its process, its forms, and the descriptions of its layers. */
export async function prepareWorkflow({ fileName, ResourceName, ConnectionId }: Table): Promise<void> {
  const registry = Qel.CommandContext?.applicationObjects;
  const resolve = (text: string) => ResolveAliases(text, registry) ?? text;
  if (typeof fileName !== 'string' || !fileName) return;
  // Falls back as `StartWrapper.prepareRun` does. With another default, the start would read from
  // a connection for which nothing was prepared.
  const connectionId =
    typeof ConnectionId === 'string' && ConnectionId ? ConnectionId : Connections.LOCAL ? 'LOCAL' : 'MX';
  const file = resolve(fileName);
  const key = `${connectionId} ${file}`;
  if (prepared.has(key)) return;
  // Entered before the first `await`, so that a second call for the same file returns above while
  // the first still loads.
  prepared.add(key);
  const describe = (name: unknown) => {
    if (typeof name !== 'string' || !name) return;
    Resource.getResource(resolve(name), connectionId)?.loadResourceMetadata();
  };
  describe(ResourceName);
  describe(ERROR_RESOURCE);
  try {
    const steps = stepsOf(await readProcessFile(fileConnection(connectionId)!, file), resolve);
    for (const { ResourceName: name, InputValidatorPath: form } of steps) {
      describe(name);
      // Inline markup, whole addresses and paths with `$(` anywhere are passed over: `forms/a.xml`
      // is fetched, `$(X)/a.xml` is not.
      if (typeof form === 'string' && form && !/^<|\$\(|^https?:/i.test(form)) {
        getFormFile(connectionId, { file: form, outputFormat: 'xml' }, ignore, ignore);
      }
    }
  } catch (failure) {
    // The start tells the user, should it come to that.
    debug(failure);
    // Lets the next call try again. A form that fails reports to `ignore` instead, so the key
    // stays.
    prepared.delete(key);
  }
}
