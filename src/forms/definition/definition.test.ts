/*
 * Feeds small XML definitions to `getDefinition` and `membersOf` and checks the objects that come
 * out. Most tests go through `read`, which relies on the callback running before `getDefinition`
 * returns; the test of linked records awaits a promise instead, because its answers arrive through
 * timers. The script host is loaded once before the tests, while the console spies are set up and
 * taken down around each one. `Connections.MX` is deleted after each test, so a connection
 * registered by one can't reach the next.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { recordOf } from '../../../testing/form-world.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { loadScriptHost } from '../../platform/scripts/script-host.ts';
import '../names.ts';
import { membersOf } from './element-members.ts';
import { getDefinition } from './get-definition.ts';
import type { DefinitionParameters, FormDefinitionResult, WidgetProps } from './types.ts';

const VALIDATORS = 'Qel.Toolkit.UI.StatorForm.Validators';

beforeAll(loadScriptHost);
beforeEach(() => {
  // The spy keeps the output quiet and is also evidence: the last test asserts that
  // `console.error` was called.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'debug').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  delete Connections.MX;
});

/**
 * Works only for definitions that are answered within the call. With links that have to be
 * fetched, or a document that fails, `result` would still be undefined at the return, and the cast
 * hides that from the type checker.
 */
function read(content: string, params: DefinitionParameters = {}): Required<FormDefinitionResult> {
  let result: FormDefinitionResult | undefined;
  getDefinition({ transformerPath: `<Data>${content}</Data>`, ...params }, (definition) => {
    result = definition;
  });
  return result as Required<FormDefinitionResult>;
}

/**
 * Keeps the shape of `fieldPropertyArray`: a row is an array there and becomes a nested list of
 * names, anything else a single name.
 */
const names = ({ fieldPropertyArray }: FormDefinitionResult) =>
  fieldPropertyArray?.map((item) => (Array.isArray(item) ? item.map(({ name }) => name) : item.name));

// The cases cover, in order: text nodes trimmed one by one and joined without the comment; a
// hyphen turned into an underscore, a prefix dropped and text kept beside attributes; an empty
// first `<b/>` replaced by "1" before "2" makes a list; and names found on `Object.prototype` left
// out.
test.each([
  ['<a> x <!-- y --><![CDATA[ z ]]> </a>', 'xz'],
  ['<a b-c="1"><n:d xmlns:n="u">2</n:d> text </a>', { b_c: '1', d: '2', text: 'text' }],
  ['<a><b/><b>1</b><b>2</b><c x="1"/></a>', { b: ['1', '2'], c: { x: '1' } }],
  ['<a constructor="1"><__proto__ x="1"/><b/></a>', { b: '' }],
])('%s becomes an object', (xml, members) => {
  expect(membersOf(new DOMParser().parseFromString(xml, 'text/xml').documentElement)).toEqual(members);
});

test('a field has the members of its element in lower case, and its parameters as they are written', () => {
  const [field] = read(`<Field Name="A" Key="K" Type="TextBox" HelpText="h" Size="">
    <Parameter Name="helptext" Value="other"/><Parameter Name="removeSelected" Value="false"/></Field>`)
    .fieldPropertyArray as WidgetProps[];
  // The parameter "helptext" replaces the attribute `HelpText`, `removeSelected` keeps its
  // capital, and the empty `Size` ends up as the full width of 12.
  expect(field).toMatchObject({
    key: 'K',
    id: 'A',
    name: 'A',
    size: 12,
    helptext: 'other',
    removeSelected: 'false',
  });
});

test('the record wins over the initial value, also with an empty text', () => {
  // Only null or a missing value lets the initial "i" through, as for B and D. The empty text of A
  // counts as a value, and the boolean of C arrives as the text "true".
  const record = recordOf({ A: '', B: null, C: true });
  const fields = ['A', 'B', 'C', 'D'].map((name) => `<Field Name="${name}" Type="TextBox" Initial="i"/>`);
  expect(read(fields.join(''), { record }).initialValues).toEqual({ A: '', B: 'i', C: 'true', D: 'i' });
});

test('lists of names keep or drop what stands at the top', () => {
  const content = `<Field Name="A" Type="x"/><Row Name="R"><Field Name="B" Type="x"/><Field Name="C" Type="x"/></Row>
    <Field Name="D" Type="x"/>`;
  expect(names(read(content))).toEqual(['A', ['B', 'C'], 'D']);
  // "r" finds the row R, so case doesn't matter, but " d" with its blank doesn't find D.
  // `hideFields` has no effect on a row that `showFields` names, and C stays without being listed
  // because the lists don't look inside a row.
  expect(names(read(content, { showFields: 'r,B, d', hideFields: 'R' }))).toEqual([['B', 'C']]);
  const hidden = read(content, { hideFields: 'a,C' });
  expect([names(hidden), hidden.fieldKeys]).toEqual([
    [['B', 'C'], 'D'],
    ['B', 'C', 'D'],
  ]);
});

test('validators that cannot be made leave their place empty', () => {
  const { validators } = read(`<Field Name="A" Type="TextBox"><Validators>
    <Validator Class="${VALIDATORS}.Required" isWarning="False" UseHidden="TRUE" Message="m"/>
    <Validator Class="${VALIDATORS}.Missing"/>
    <Validator Class="${VALIDATORS}.Length" isWarning="false"><Parameter Name="max" Script="1 + 1"/><Parameter Name="min" Value=""/></Validator>
    </Validators></Field>`);
  // `Object.keys` passes over unset places, so "0" and "2" show that the third validator keeps its
  // index and isn't moved up into the gap.
  expect(Object.keys(validators.A)).toEqual(['0', '2']);
  // For `isWarning` the text "False" still gives true, and only the lower-case "false" of the
  // third validator gives false. `UseHidden` is read without regard to case.
  expect(validators.A[0]).toMatchObject({ isWarning: true, useHidden: true, message: 'm' });
  expect(validators.A[2]).toMatchObject({
    isWarning: false,
    useHidden: false,
    validator: { max: 2, min: undefined },
  });
});

test('a group has the keys of its fields, and system fields behind them', () => {
  const content = `<Template/><Group Name="G" Type="group"><ChildField Name="C" Key="x" Type="TextBox" Initial="1"/></Group>`;
  const { fieldKeys, initialValues, fieldPropertyArray, templatePath } = read(content);
  // The child's key is built from the group's key "G[]" and the child's name, so its own `Key="x"`
  // leaves no trace here.
  expect(fieldKeys).toEqual(['G[].C', 'G[]._QEL_ID', 'G[]._RECSEQ', 'G[]._SESSIONID', 'G[]._CREATEDBY']);
  expect([initialValues, templatePath]).toEqual([{ 'G[].C': '1' }, null]);
  expect(fieldPropertyArray[0]).toMatchObject({ key: 'G[]', id: 'G[]', name: 'G' });
});

test('linked records become sections, once every link has its answer', async () => {
  const row = { _QEL_ID: '7', 'RL._QEL_ID': '9', 'RL.KEY2': "O'Brien" };
  // Both links are served by one mock. `params.links` is JSON text, so searching it for "Broken"
  // picks out the request that has to fail.
  const getJson = vi.fn((_page, params, success, fail) => {
    // Answering from a timer lets both requests go out first, so the test covers the wait for the
    // last answer.
    setTimeout(() => {
      if (params.links.includes('Broken')) fail(new Error('no'));
      else
        success({
          Response: {
            Results: {
              RecordSet: [
                { Resource: 'a', Data: { Row: { _QEL_ID: '1' } } },
                { Resource: 'b', Data: { Row: [row] } },
              ],
            },
          },
        });
    });
  });
  Connections.MX = { getJson } as any;
  const links = { People: { To: 'P', RTable: 'R' }, Others: { To: 'Broken', RTable: 'R' } };
  const content = `<Link>${JSON.stringify(links)}</Link><Group Name="G" Type="Group" LinkName="People"><ChildField Name="KEY2" Type="TextBox"/></Group>`;
  const record = recordOf({ _QEL_ID: "a'b" });
  const { initialValues } = await new Promise<FormDefinitionResult>((resolve) =>
    getDefinition({ transformerPath: `<Data>${content}</Data>`, record }, resolve),
  );
  // Values with the prefix "RL." fill the section under their bare names, which is why `_QEL_ID`
  // is "9" from the link and not the row's own "7".
  expect(initialValues?.G).toEqual([expect.objectContaining({ KEY2: "O'Brien", _QEL_ID: '9' })]);
  expect(getJson.mock.calls[0][1]).toMatchObject({ query: "_QEL_ID='a''b'", orderBy: '_CREATEDDATE' });
  // A link without `To` is refused before anything is sent, so the form comes back within the call
  // and `read` can be used even with a link.
  expect(read(`<Link>{"People":{}}</Link>${content.slice(content.indexOf('<Group'))}`).initialValues).toEqual(
    {},
  );
});

// The second column holds the results that the callback gets. A nameless field still gives a
// result, though one with nothing but the template path; the other sources give none.
test.each([
  ['<Data><Field/></Data>', [{ templatePath: null }]],
  ['<Data><Field Name="A" Type="x"', []],
  ['<Other/>', []],
  ['', []],
])('from "%s" no form can be made', (transformerPath, results) => {
  const callback = vi.fn();
  const failed = vi.fn();
  getDefinition({ transformerPath }, callback, failed);
  expect(callback.mock.calls).toEqual(results.map((result) => [result]));
  // Exactly one of the two callbacks hears of each case: one result means no failure, and no
  // result means one failure.
  expect(failed).toHaveBeenCalledTimes(1 - results.length);
  expect(console.error).toHaveBeenCalled();
});
