import { createElement, render } from 'preact';
import '../src/foundation/registries/names.ts';
import '../src/foundation/store/names.ts';
import '../src/geometry/names.ts';
import '../src/records/names.ts';
import '../src/edits/names.ts';
import '../src/commands/names.ts';
import '../src/cards/names.ts';
import '../src/surfaces/names.ts';
import '../src/panels/names.ts';
import '../src/forms/names.ts';
import '../src/workflow/names.ts';
import { Desktop } from '../src/panels/containers.tsx';
import { FullScreenPanelSurface, ModalSurface, WorkflowPanelSurface } from '../src/panels/surfaces.ts';
import { loadScriptHost } from '../src/platform/scripts/script-host.ts';
import { Record as DataRecord } from '../src/records/record.ts';
import { RecordSet } from '../src/records/record-set.ts';
import { setupQelStore } from '../src/start/store-tree.ts';
import { SurfaceContainerFactory } from '../src/surfaces/container-factory.ts';
import { StartWrapper } from '../src/workflow/launcher/start-wrapper.ts';
import { type CardWorld, openCardWorld } from './card-world.ts';
import { openVersion } from './session.ts';

type Parameter = string | Record<string, string>;

interface Element {
  /** What kind of element it is; a step that asks something unless told otherwise. */
  as?: 'serviceTask' | 'exclusiveGateway' | 'transaction' | 'userTask';
  /** Parameters by name: texts, or tables of texts. A class without a dot is one of the workflow's own tasks. */
  params?: Record<string, Parameter>;
  /** The process in a transaction. */
  inside?: string;
}

const escape = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('"', '&quot;');

function parametersText(params: Record<string, Parameter>): string {
  const texts = Object.entries(params).map(([name, value]) => {
    const isOwn = name === 'ClassName' && typeof value === 'string' && !value.includes('.');
    const content =
      typeof value === 'string'
        ? escape(isOwn ? `Qel.Cookbook.Stator.${value}` : value)
        : `<ext:map>${Object.entries(value)
            .map(([key, text]) => `<ext:entry key="${key}">${escape(text)}</ext:entry>`)
            .join('')}</ext:map>`;
    return `<ext:inputParameter name="${name}">${content}</ext:inputParameter>`;
  });
  return `<bpmn:extensionElements><ext:inputOutput>${texts.join('')}</ext:inputOutput></bpmn:extensionElements>`;
}

/**
 * The content of a process. Each line of the way is "from > to" or "from > to: condition"; it begins at "start", and whatever the
 * elements don't name is an end event.
 */
export function process(elements: Record<string, Element>, way: string[]): string {
  const flows = way.map((line, index) => {
    const [, from, to, condition] = /^(\w+) > (\w+)(?:: (.*))?$/.exec(line)!;
    return { id: `flow${index}_${from}_${to}`, from, to, condition };
  });
  const flowsOf = (id: string) =>
    flows
      .flatMap(({ id: flow, from, to }) => [
        ...(to === id ? [`<bpmn:incoming>${flow}</bpmn:incoming>`] : []),
        ...(from === id ? [`<bpmn:outgoing>${flow}</bpmn:outgoing>`] : []),
      ])
      .join('');
  const ends = [...new Set(flows.map(({ to }) => to))].filter((id) => !elements[id]);
  return [
    `<bpmn:startEvent id="start">${flowsOf('start')}</bpmn:startEvent>`,
    ...Object.entries(elements).map(([id, { as = 'task', params = {}, inside = '' }]) => {
      const name = `bpmn:${as}`;
      return `<${name} id="${id}">${parametersText(params)}${flowsOf(id)}${inside}</${name}>`;
    }),
    ...flows.map(({ id, from, to, condition }) => {
      const test = condition
        ? `<bpmn:conditionExpression xsi:type="bpmn:tFormalExpression">${escape(condition)}</bpmn:conditionExpression>`
        : '';
      return `<bpmn:sequenceFlow id="${id}" sourceRef="${from}" targetRef="${to}">${test}</bpmn:sequenceFlow>`;
    }),
    ...ends.map((id) => `<bpmn:endEvent id="${id}">${flowsOf(id)}</bpmn:endEvent>`),
  ].join('\n');
}

/** A step with a form of text boxes. */
export const form = (fields: string, more: Record<string, Parameter> = {}): Element => ({
  params: {
    ClassName: 'InputValidator',
    InputValidatorPath: `<Data>${fields
      .split(',')
      .map((name) => `<Field Name="${name}" Type="TextBox"/>`)
      .join('')}</Data>`,
    ...more,
  },
});

export const service = (ClassName: string, params: Record<string, Parameter> = {}): Element => ({
  as: 'serviceTask',
  params: { ClassName, ...params },
});

/** Stores a note, whose BODY is hidden in the first form as long as its TITLE is "no". The second form asks for the APN. */
export function hidingProcess(): string {
  const hide = `<Field Name="TITLE"><Validators><Validator Class="Qel.Toolkit.UI.StatorForm.Validators.Equality">
    <Parameter Name="value" Value="no"/></Validator></Validators></Field>`;
  const fields = `<Data><Field Name="TITLE" Type="TextBox"/><Field Name="BODY" Type="TextBox"><Listeners>
    <Listener Class="Qel.Toolkit.UI.StatorForm.Listeners.Hide">${hide}</Listener></Listeners></Field></Data>`;
  const ask = form('', { InputValidatorPath: fields });
  const way = ['start > ask', 'ask > more', 'more > store', 'store > end'];
  return process({ ask, more: form('APN'), store: service('TransactRecord') }, way);
}

export interface WorkflowWorld extends CardWorld {
  /** Puts a process on the service, and tells the parameter that names it. */
  putProcess(content: string): Promise<{ fileName: string }>;
  /** Puts a process on the service and starts it. */
  start(content: string, params?: Record<string, unknown>, records?: RecordSet): Promise<StartWrapper>;
}

export const NOTES = 'Wrenford.ida/Notes';

let count = 0;

export function recordsOf(values: Record<string, unknown>, resourceName = NOTES): RecordSet {
  const record = new DataRecord(['_QEL_ID'], resourceName);
  for (const [name, value] of Object.entries({ _QEL_ID: `r${++count}`, ...values })) record.val(name, value);
  const records = new RecordSet(['_QEL_ID']);
  records.setRecord(record);
  return records;
}

/** For tests: the sample county, and a page that shows the panels in which workflows run. */
export async function openWorkflowWorld(): Promise<WorkflowWorld> {
  document.body.innerHTML = '';
  await loadScriptHost();
  localStorage.clear();
  const world = await openCardWorld();
  await openVersion();
  setupQelStore();
  Object.assign(SurfaceContainerFactory.surfaceContainers, {
    modal: ModalSurface,
    workflowpanel: WorkflowPanelSurface,
    fullscreenpanel: FullScreenPanelSurface,
  });
  render(createElement(Desktop, {}), document.body.appendChild(document.createElement('main')));
  return Object.assign(world, {
    async putProcess(content: string) {
      const fileName = `Wrenford.Public/Workflows/Test${++count}.xml`;
      await world.putFile(
        fileName,
        `<?xml version="1.0"?><bpmn:definitions xmlns:bpmn="urn:bpmn" xmlns:ext="urn:ext" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"><bpmn:process id="P">${content}</bpmn:process></bpmn:definitions>`,
      );
      return { fileName };
    },
    async start(content: string, params: Record<string, unknown> = {}, records?: RecordSet) {
      const file = await this.putProcess(content);
      const start = new StartWrapper({ ...file, ResourceName: NOTES, ConnectionId: 'MX', ...params });
      start.exec(records);
      return start;
    },
  });
}
