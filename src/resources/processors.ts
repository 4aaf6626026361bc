import { mayComeLater } from '../foundation/connection/types.ts';
import { resolveName } from '../foundation/names/names.ts';
import { error } from '../foundation/util/log.ts';
import { getNodeXml, getXmlDom, xmlToObject } from '../foundation/util/xml.ts';
import { json2xml } from '../foundation/util/xml-json.ts';
import { Retry } from '../platform/line/retry.ts';
import type { ResourceReference } from './resource-reference.ts';
import { optionalAttribute, type Setting, textElement } from './settings.ts';

/** A step of the record pipeline, as configuration describes it. */
export interface ProcessorDescriptor {
  type: string;
  uniqueID?: string;
  params: { src?: string; Class?: string; params?: any; [name: string]: any };
  [member: string]: any;
}

/** A record processor or display filter of a streamed layer: its class, and the script that defines it. */
export interface ProcessorClass {
  className: string | null;
  filePath: string;
}

/** The two lists of such classes that a reference keeps. */
type ProcessorList = 'recordProcessors' | 'displayFilters';

const MEMBERS = {
  recordProcessors: { entries: 'recordProcessorXML', lastPath: 'recordProcessor' },
  displayFilters: { entries: 'displayFilterXML', lastPath: 'displayFilter' },
} as const;

/** Names of what the scripts of the configuration have defined. The app's own classes are never taken from there. */
const definedByScripts = new Set<string>();

/** Adds a class to those of the reference, and puts it to use. Its script is loaded unless another layer had it too. */
export function addProcessorClass(
  reference: ResourceReference,
  list: ProcessorList,
  className: string | null,
  filePath: string,
): void {
  const { entries, lastPath } = MEMBERS[list];
  const classes = reference[entries] ?? [];
  reference[entries] = classes;
  classes.push({ className, filePath });
  reference[lastPath] = filePath;
  if (!className) return;
  const putToUse = () => {
    const defined = resolveName(className);
    if (defined == null) {
      error(`The script "${filePath}" defines no "${className}"`);
      return;
    }
    definedByScripts.add(className);
    reference[list].push(defined);
  };
  if (definedByScripts.has(className)) putToUse();
  else if (resolveName(className) === undefined) loadScript(reference, filePath, putToUse);
}

function loadScript(reference: ResourceReference, filePath: string, done: () => void): void {
  const retry = new Retry(() =>
    reference.connectionObj!.getScript(filePath, (_definitions, failure) => {
      if (mayComeLater(failure)) retry.failed();
      else done();
    }),
  );
  if (reference.connectionObj) retry.now();
  else error(`Connection [${reference.connectionId}] is not ready`);
}

export function processorClasses(element: string, entryElement: string, list: ProcessorList): Setting {
  const { entries } = MEMBERS[list];
  return {
    element,
    read(reference, _element, elements) {
      reference[entries] = [];
      for (const entry of elements.all(entryElement)) {
        if (!entry.textContent) continue;
        addProcessorClass(reference, list, entry.getAttribute('Class'), entry.textContent);
      }
    },
    write(reference) {
      const classes = reference[entries];
      if (!classes) return '';
      const written = classes.map(({ className, filePath }) =>
        textElement(entryElement, filePath, optionalAttribute('Class', className)),
      );
      return `<${element}>${written.join('')}</${element}>`;
    },
  };
}

export const processorDescriptors: Setting = {
  element: 'RecordProcessors',
  read(reference, _element, elements) {
    reference._recordProcessors = elements.all('RecordProcessors').map((element) => {
      const descriptor = xmlToObject(element) as ProcessorDescriptor;
      return { ...descriptor, params: descriptor.params || {} };
    });
  },
  write: (reference) => reference._getProcessorsXml(),
};

/** Writes descriptors, without the resource to which a processor is bound while it runs. */
export function writeProcessors(descriptors: ProcessorDescriptor[]): string {
  return descriptors
    .map((descriptor) => {
      const { params } = descriptor;
      const saved = params?.Class
        ? { ...descriptor, params: { ...params, params: { ...params.params, resource: '' } } }
        : descriptor;
      return getNodeXml(json2xml(getXmlDom('<RecordProcessors/>'), saved));
    })
    .join('');
}
