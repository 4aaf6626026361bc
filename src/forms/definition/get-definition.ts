/*
 * Turns a form definition into the result that a form is built from, choosing among three sources:
 * XML given directly, a file to be fetched, or the metadata of the record's resource. Given and
 * fetched XML meet in `readDocument`, which separates template and link from the content and, if
 * there is a link, waits for its records before the fields are read. The metadata route imitates
 * the members of field elements, so all routes end in `readContent`. A failure goes to `failed`
 * instead of `callback`, with a flag that says whether asking again may help.
 */
import { isWebAddress } from '../../foundation/connection/addresses.ts';
import { errorMessage, isFileNotFound } from '../../foundation/connection/types.ts';
import { fetchFromAddress } from '../../foundation/registries/connections.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { error, warn } from '../../foundation/util/log.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import { faultOf, getXmlDom } from '../../foundation/util/xml.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { connectionOf } from '../../resources/connection-of.ts';
import { Resource } from '../../resources/resource.ts';
import { formNameOf } from './author-slips.ts';
import { readContent } from './content.ts';
import { type ElementMembers, membersOf } from './element-members.ts';
import { formConnection, formConnectionId, getFormFile } from './form-connection.ts';
import { loadLinkRecords } from './link-records.ts';
import type { DefinitionParameters, FormDefinitionResult } from './types.ts';

type DefinitionCallback = (result: FormDefinitionResult) => void;

/** Hears that there is no form, and whether it may come when it is asked for again. */
type FailureCallback = (mayComeLater: boolean) => void;

/**
 * `||` also passes over an empty id. The outcome has been through `formConnectionId` already, and
 * `formConnection` applying it again changes nothing: "LOCAL" without a connection has become
 * "MX", which stays "MX".
 */
const connectionIdOf = ({ ConnectionId, connectionId }: DefinitionParameters) =>
  formConnectionId(ConnectionId || connectionId || 'MX');

/**
 * Reads the definition of a form and calls back with its fields, within the call where nothing has to be fetched. Without
 * a document there is no result, which only `failed` hears.
 */
export function getDefinition(
  params: DefinitionParameters,
  callback?: DefinitionCallback,
  failed: FailureCallback = () => {},
): void {
  // Leaves without calling `failed` either, so a caller that omits the callback hears of it only
  // in the log.
  if (!callback) {
    warn('InputValidator Warning: No callback provided for getDefinition()');
    return;
  }
  const { transformerPath } = params;
  // The first character alone tells XML from a path, so a definition passed as text must not have
  // blanks before its "<".
  if (!transformerPath) readMetadata(params, callback, failed);
  else if (transformerPath.startsWith('<')) readDocument(transformerPath, params, callback, failed);
  else fetchDocument(transformerPath, params, callback, failed);
}

function fetchDocument(
  source: string,
  params: DefinitionParameters,
  callback: DefinitionCallback,
  failed: FailureCallback,
): void {
  const connection = formConnection(connectionIdOf(params));
  if (!connection) {
    error(`InputValidator Error: There is no connection "${connectionIdOf(params)}"`);
    // Passes true because the connection may be registered by the time the form is asked for
    // again.
    failed(true);
    return;
  }
  const take = (answer: unknown) => readDocument(answer, params, callback, failed);
  const fail = (failure: unknown) => {
    error(` Error: Cannot fetch the file at\n      ${source} - ${errorMessage(failure)}`);
    // A file that doesn't exist is final and gives false; with other failures, a later attempt may
    // succeed.
    failed(!isFileNotFound(failure));
  };
  // Aliases are resolved before the test for a web address, so that the test and the request both
  // see the final path.
  const path = resolveFolderAliases(source, connection);
  if (isWebAddress(path)) fetchFromAddress(connection, path, take, fail);
  else getFormFile(connectionIdOf(params), { file: path, outputFormat: 'xml' }, take, fail);
}

function rootOf(source: unknown, params: DefinitionParameters): Element | undefined {
  // An answer can be a parsed document or text, and only the latter goes through the parser.
  const document = source instanceof Document ? source : getXmlDom(String(source));
  const fault = faultOf(document);
  if (fault) tellSlip(formNameOf(params), `It is no valid XML: ${fault}.`, 'The form can not be shown.');
  // Finds the first "Data" at whatever depth, the root included. A well-formed document without
  // one also gives undefined, which `readDocument` treats like invalid XML.
  return fault ? undefined : document.getElementsByTagName('Data')[0];
}

/** The element's own name decides whether it tells of the form or is a part of it. */
function splitContent(root: Element) {
  let template: unknown;
  let link: unknown;
  const content: ElementMembers[] = [];
  // Elements keep the order of the document in `content`. If there are several templates or links,
  // the last one counts.
  for (const element of root.children) {
    const members = membersOf(element);
    const name = element.localName.toLowerCase();
    if (name === 'template') template = members;
    else if (name === 'link') link = members;
    else content.push(members as ElementMembers);
  }
  // Only a non-empty text is a path: `<Template/>` is read as an empty text and a template with
  // attributes as an object, and both give null.
  return { templatePath: typeof template === 'string' && template ? template : null, link, content };
}

function readDocument(
  source: unknown,
  params: DefinitionParameters,
  callback: DefinitionCallback,
  failed: FailureCallback,
): void {
  if (!source) {
    error('InputValidator Error: No config passed to useXMLConfig()');
    failed(false);
    return;
  }
  const root = rootOf(source, params);
  if (!root) {
    error('InputValidator Error: The form definition is no XML document with an element "Data"');
    failed(false);
    return;
  }
  const { templatePath, link, content } = splitContent(root);
  // An empty `<Link/>` is an empty text and lands here too, so the callback still runs within the
  // call.
  if (!link) {
    callback({ ...readContent(content, params), templatePath });
    return;
  }
  const connection = connectionOf(params.record?.getResourceName(), connectionIdOf(params));
  // The content is read only after the links have answered, because `readContent` needs them. The
  // result may therefore come after `getDefinition` has returned.
  loadLinkRecords(link, connection, params.record, (links) =>
    callback({ ...readContent(content, params, links), templatePath }),
  );
}

/** Without a definition: one text box for each field of the record's resource. */
function readMetadata(
  params: DefinitionParameters,
  callback: DefinitionCallback,
  failed: FailureCallback,
): void {
  const { record } = params;
  if (!(record instanceof DataRecord)) {
    error('InputValidator Error: Cannot generate form from metadata because record does not exist.');
    failed(false);
    return;
  }
  const resource = Resource.getResource(record.getResourceName() ?? '', connectionIdOf(params));
  if (!resource) {
    error(`InputValidator Error: There is no resource "${record.getResourceName() ?? ''}"`);
    failed(false);
    return;
  }
  resource.loadResourceMetadata((metadata) => {
    if (!metadata) {
      // Missing metadata counts as a failure that may pass, unlike a missing record or resource
      // above.
      failed(true);
      return;
    }
    // The capitalised names match what `membersOf` would give for an element with the attributes
    // `Label`, `Name` and `Type`, so `readContent` needs no case of its own.
    const content = resource
      .getFields()
      .map(({ label, name }) => ({ Label: label, Name: name, Type: 'TextBox' }));
    callback({ ...readContent(content, params), templatePath: null });
  });
}
