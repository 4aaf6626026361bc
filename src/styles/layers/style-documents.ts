import type { IConnection } from '../../foundation/connection/types.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { error } from '../../foundation/util/log.ts';
import { getXmlDom } from '../../foundation/util/xml.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import { SldStyle } from '../style.ts';
import { forgetStyleRules } from '../style-rules.ts';

function connectionOf(reference: ResourceReference): IConnection | null {
  const { connectionId, connectionUrl } = reference;
  const connection = Connections.getConnectionObject(connectionId, connectionUrl);
  if (!connection) error(`Connection [${connectionId}] is not ready`);
  return connection ?? null;
}

/** The file behind a style path: `$(FOLDER)Styles/x.sld.xml` is written to `FOLDER/Styles/x.sld.xml`. */
function fileOf(path: string): string {
  return path.replace('$(', '').replace(')', '/');
}

/** The style that a layer without one gets when its first style document is written. */
function defaultStyleOf(reference: ResourceReference): SldStyle {
  const name = reference.getDataResourceName();
  const end = name.lastIndexOf('/');
  return new SldStyle(`$(${name.slice(0, end)})Styles/${name.slice(end + 1)}/Default.sld.xml`);
}

/**
 * Stores a new style document: on the data service, or in the reference itself when its style is an inline one; then
 * nobody is called back.
 */
export function setSld(
  reference: ResourceReference,
  xml: string,
  onSuccess?: (answer: any) => void,
  onError?: (failure: any) => void,
): void {
  const current = reference.getCurrentStyle(reference.styleConditions);
  if (reference.attr('style')?.getType?.() === 'body' || current?.getType?.() === 'body') {
    reference.attr('style', xml);
    return;
  }
  const connection = connectionOf(reference);
  if (!connection) return;
  const style: any = current?.styleValue() ? current : defaultStyleOf(reference);
  const path = style.styleValue();
  const succeed = (answer: any) => {
    // Only now is there a file in the staging folder to be read.
    style.useStagingFolder = true;
    style.update();
    forgetStyleRules(path);
    if (style !== reference.getCurrentStyle(reference.styleConditions)) reference.attr('style', style);
    const change = { sender: reference, property: 'style', val: xml, isNotClientUpdate: true };
    reference._observers.notify('onPropertyChange', change);
    onSuccess?.(answer);
  };
  connection.getJson('PutFile.aspx', { data: xml, file: fileOf(path) }, succeed, onError);
}

function readDocument(reply: unknown): XMLDocument {
  const document = reply instanceof XMLDocument ? reply : getXmlDom(String(reply));
  if (document.getElementsByTagName('parsererror').length > 0) {
    throw new Error('getSld: the style is no XML document');
  }
  return document;
}

/** Reads the document of the style in use, or of the one for the given conditions. */
export function getSld(
  reference: ResourceReference,
  onSuccess?: (document: XMLDocument) => void,
  onError?: (failure: any) => void,
  conditions?: string[] | null,
): void {
  const current = reference.getCurrentStyle(reference.styleConditions);
  const style: any = conditions ? reference.getCurrentStyle(conditions) : current;
  const isCurrent = style === current;
  if (isCurrent && reference._sld) {
    onSuccess?.(reference._sld);
    return;
  }
  const isInUse = () =>
    isCurrent && reference.getCurrentStyle(reference.styleConditions)?.styleValue() === style?.styleValue();
  const succeed = (reply: unknown) => {
    let document: XMLDocument;
    try {
      document = readDocument(reply);
    } catch (failure) {
      onError?.(failure);
      return;
    }
    if (isInUse()) {
      reference._sld ??= document;
      document = reference._sld;
    }
    onSuccess?.(document);
  };
  if (style?.getType() === 'body') {
    succeed(style.styleValue());
    return;
  }
  const connection = connectionOf(reference);
  if (!connection) return;
  const params: Record<string, unknown> = { file: style?.styleValue() };
  if (style?.useStagingFolder) params.FOLDER_LOCATION = 'staging';
  connection.getJson('GetFile.aspx', params, succeed, onError);
}
