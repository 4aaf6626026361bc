/*
 * Checks how process XML becomes the tables of a workflow, by passing small files through
 * findProcess and then readProcess. The cases cover parameter values, files that must be refused,
 * and the extra parts read for the data service.
 */
import { expect, test } from 'vitest';
import { findProcess, ProcessFault, readProcess } from './process-file.ts';

const file = (content: string) =>
  `<b:definitions xmlns:b="urn:b" xmlns:e="urn:e"><b:process id="P">${content}</b:process></b:definitions>`;
const start = '<b:startEvent id="s"><b:outgoing>f1</b:outgoing></b:startEvent>';
/**
 * The target makes "a" the first step, so the tests give their task that id.
 */
const flow = '<b:sequenceFlow id="f1" sourceRef="s" targetRef="a"/>';
const parameters = (content: string) =>
  `<b:extensionElements><e:inputOutput>${content}</e:inputOutput></b:extensionElements>`;

test('parameters are texts or tables; an empty one is none, an empty entry a member without a value', () => {
  const content = parameters(
    `<e:inputParameter name="Text"> A <!-- no --> </e:inputParameter><e:inputParameter name="Empty"/>
     <e:inputParameter name="Table"><e:map><e:entry key="one"><![CDATA[ 1 < 2 ]]></e:entry><e:entry key="none"/></e:map></e:inputParameter>`,
  );
  const process = findProcess(file(`${start}${flow}<b:task id="a">${content}</b:task>`));
  // The resolver wraps its input in angle brackets, so the expected values show that texts reach
  // it already trimmed and without XML comments.
  const { tasks, wfsID } = readProcess(process, (text) => `<${text}>`);
  expect(wfsID).toBe('a');
  expect({ ...tasks.a.params, Table: { ...tasks.a.params.Table } }).toEqual({
    Text: '<A>',
    Table: { one: '<1 < 2>', none: undefined },
  });
  // toEqual treats an undefined member like a missing one, so the presence of the key needs its
  // own check.
  expect(Object.hasOwn(tasks.a.params.Table, 'none')).toBe(true);
});

test.each([
  ['no process', '<definitions/>'],
  ['no start', file(flow)],
  ['a start that leads nowhere', file(start)],
  ['no XML', 'not found'],
  ['one broken character', file(`${start}${flow}<b:task id="a"/> & more`)],
])('a file with %s is told apart from one that did not come', (_what, text) => {
  // Both calls stand inside the closure, as the cases fail at different points: those without a
  // start or a matching flow pass findProcess and fail only in readProcess.
  expect(() => readProcess(findProcess(text), String)).toThrow(ProcessFault);
});

test('what only the data service runs is read for the tool that plays it back there', () => {
  const connector = `<e:connector><e:inputOutput><e:inputParameter name="url">u</e:inputParameter></e:inputOutput></e:connector>`;
  const own = '<e:inputOutput><e:outputParameter name="answer">x</e:outputParameter></e:inputOutput>';
  const send = `<b:sendTask id="a"><b:extensionElements>${connector}${own}</b:extensionElements></b:sendTask>`;
  const process = findProcess(file(start + flow + send));
  // Without the third argument a send task is left out, yet reading succeeds although the first
  // step points to it.
  expect(readProcess(process, String).tasks.a).toBeUndefined();
  const { tasks, _backendParams } = readProcess(process, String, true);
  expect(tasks.a.isConsecutive).toBe(true);
  // Connector parameters come before the task's own.
  expect(_backendParams!.a).toEqual([
    { name: 'url', text: 'u', _property: 'connectorInput' },
    { name: 'answer', text: 'x', _property: 'output' },
  ]);
});
