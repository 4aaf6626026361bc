/*
 * Draws whole forms from markup strings and checks how fields react to other fields that they
 * listen to. A test opens its form with showForm, changes it through enter or through a captured
 * handleChange, and then reads the page, submit().values or the store. Fields of type LinkRecord
 * or Asking are replaced by widgets that draw nothing and only hand out their props, so a test can
 * choose a record or read a query directly.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { enter, formsState, openFormWorld, recordOf, showForm } from '../../../testing/form-world.ts';
import { publish } from '../../foundation/names/names.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { registerWidget } from '../fields/registry.ts';

/**
 * Listeners and validators are looked up by their full published name, so this prefix has to be
 * the one that names.ts publishes them under.
 */
const OURS = 'Qel.Toolkit.UI.StatorForm';

const listener = (name: string, fields: string) =>
  `<Listener Class="${OURS}.Listeners.${name}">${fields}</Listener>`;
/**
 * Without `wanted` there is no validator, so the listened field only needs a value to count as
 * valid. `more` goes onto the Validator, not the Field, and is dropped when `wanted` is empty.
 */
const listened = (name: string, wanted = '', more = '') =>
  wanted
    ? `<Field Name="${name}"><Validators><Validator Class="${OURS}.Validators.Equality" ${more}>
        <Parameter Name="value" Value="${wanted}"/></Validator></Validators></Field>`
    : `<Field Name="${name}"/>`;
const box = (name: string, listeners = '', more = '') =>
  `<Field Name="${name}" Type="TextBox" ${more}>${listeners && `<Listeners>${listeners}</Listeners>`}</Field>`;

beforeEach(openFormWorld);

test('the first listener whose fields have values decides', () => {
  const { find, submit } = showForm(
    box('A') +
      box('B', '', 'Initial=""') +
      box('C', listener('Hide', listened('A', 'x')) + listener('Show', listened('B', 'y')), 'Initial="c"'),
  );
  const isShown = () => find('#C').closest('.hide') === null;
  // A has no value yet, so Hide is passed over. B has the empty string, which does count as a
  // value, so Show decides: '' is not 'y', and C is hidden.
  expect(isShown()).toBe(false);
  enter(find('#B'), 'y', false);
  expect(isShown()).toBe(true);
  enter(find('#A'), 'x', false);
  expect(isShown()).toBe(false);
  // C still holds "c", but a hidden field is left out of what is submitted.
  expect(submit().values).toEqual({ A: 'x', B: 'y' });
  // Emptying A doesn't hand the decision back to Show. A now has '' as its value, so Hide still
  // comes first, finds that it isn't 'x', and shows C.
  enter(find('#A'), '', false);
  expect(isShown()).toBe(true);
});

test('a warning leaves a field valid, and a hidden field is only asked by who wants it', () => {
  const { surface } = showForm(
    box('A', '', 'Initial="a" Hidden="true"') +
      box('W', listener('Hide', listened('A', 'x', 'isWarning="true" UseHidden="true"'))) +
      box('N', listener('Hide', listened('A', 'x'))) +
      box('U', listener('Hide', listened('A', 'x', 'UseHidden="true"'))),
  );
  const hidden = [...surface.querySelectorAll('.hide input')].map(({ id }) => id);
  // A holds 'a', which is not the wanted 'x'. W is hidden because its failure is only a warning, N
  // because its validator skips the hidden A and so passes. U asks A in spite of that, fails, and
  // stays visible.
  expect(hidden).toEqual(['A', 'W', 'N']);
});

test('values of a chosen record enter the form once, and what is typed over them stays', () => {
  let choose = (_values: object) => {};
  registerWidget('linkrecord', (field) => {
    choose = field.handleChange;
    return null;
  });
  const { find, submit } = showForm(
    box('A', '', 'Initial=""') +
      '<Field Name="L" Type="LinkRecord"/>' +
      box('OWNER', listener('SetValue', listened('A')), 'ValueFieldName="NAME"'),
  );
  choose({ NAME: 'Ida' });
  // OWNER listens to A and not to L, yet it gets the NAME of the record chosen in L. The choice
  // has to come first, since this entry is what the test expects to find it filled after.
  enter(find('#A'), '1', false);
  expect(find('#OWNER').value).toBe('Ida');
  expect(submit().values).toMatchObject({ OWNER: 'Ida' });
  enter(find('#OWNER'), '');
  expect([find('#OWNER').value, submit().values.OWNER]).toEqual(['', '']);
  enter(find('#OWNER'), 'Jo');
  // Only OTHER is new here. The offered NAME is the same as before, so it doesn't replace "Jo";
  // the different name "Sam" below does.
  choose({ NAME: 'Ida', OTHER: 1 });
  enter(find('#A'), '2');
  expect(find('#OWNER').value).toBe('Jo');
  choose({ NAME: 'Sam' });
  enter(find('#A'), '3');
  expect([find('#OWNER').value, formsState().InputValidator.OWNER.value]).toEqual(['Sam', 'Sam']);
});

test('a field takes the record that was chosen in the field it listens to, in its own section', async () => {
  // Keyed by the full field name, so that each section has its own entry, such as "PEOPLE[1].WHO".
  const choose: Record<string, (values: object, isLate?: boolean) => void> = {};
  registerWidget('linkrecord', (field) => {
    choose[field.name] = field.handleChange;
    return null;
  });
  const address = (name: string, from: string, tag = 'Field') =>
    `<${tag} Name="${name}" Type="TextBox" ValueFieldName="ADDR"><Listeners>${listener('SetValue', listened(from))}</Listeners></${tag}>`;
  const { find, submit } = showForm(
    `<Field Name="FIRST" Type="LinkRecord"/><Field Name="SECOND" Type="LinkRecord"/>${address('FIRST_ADDR', 'FIRST')}${address('SECOND_ADDR', 'SECOND')}
     <Group Name="PEOPLE" Type="Group"><ChildField Name="WHO" Type="LinkRecord"/>
       ${address('HOME', 'PEOPLE.WHO', 'ChildField')}${address('OFFICE', 'FIRST', 'ChildField')}</Group>`,
    {
      record: recordOf({
        ...{ FIRST: 'Ida', FIRST_ADDR: 'Mill Lane', SECOND: '' },
        PEOPLE: [{ WHO: 'Jo' }, { WHO: 'Sam' }],
      }),
    },
  );
  const values = () => {
    const { FIRST_ADDR, SECOND_ADDR, PEOPLE } = submit().values;
    return [FIRST_ADDR, SECOND_ADDR, PEOPLE.map(({ HOME, OFFICE }: any) => `${HOME} ${OFFICE}`).join()];
  };
  // The await lets promise callbacks that are already queued run before the values are read.
  const chosen = async (name: string, values_: object, isLate?: boolean) => {
    choose[name](values_, isLate);
    await Promise.resolve();
  };
  await chosen('SECOND', { ADDR: 'Brook Road' });
  await chosen('PEOPLE[1].WHO', { ADDR: 'Hill' });
  // Each choice reaches only its own listeners: HOME names PEOPLE.WHO, which is looked up in its
  // own section, so the second one gets "Hill" and the first stays undefined.
  expect(values()).toEqual(['Mill Lane', 'Brook Road', 'undefined undefined,Hill undefined']);
  // What was found late, or has no address, leaves what nobody has filled in.
  await chosen('FIRST', { ADDR: 'Elsewhere' }, true);
  // The record has ADDR, but null counts as no offer, unlike an empty string.
  await chosen('FIRST', { ADDR: null });
  expect(values()[0]).toBe('Mill Lane');
  let kept: unknown;
  const end = StoreManager.subscribe('QEL.RF', (forms: any) => {
    kept = (Object.values(forms)[0] as any).FIRST_ADDR.value;
  });
  await chosen('FIRST', { ADDR: 'Station' });
  // Whoever keeps what is entered hears of it.
  expect(kept).toBe('Station');
  end?.();
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  await chosen('SECOND', { NAME: 'without' });
  // A record that lacks the field altogether is reported, as opposed to one where it is null.
  expect(warned.mock.lastCall?.join()).toMatch('has no field "ADDR"');
  warned.mockRestore();
  // "Brook Road" came from an earlier choice, so it goes when the new record has no address.
  // OFFICE listens to FIRST, outside the group, so both sections get "Station".
  expect(values()).toEqual(['Station', '', 'undefined Station,Hill Station']);
  // A correction outlives that the listener pauses.
  enter(find('#FIRST_ADDR'), 'Station Yard');
  expect(values()[0]).toBe('Station Yard');
});

test('Refresh fills captions and queries, for a field of a section from that section', () => {
  let query = '';
  registerWidget('asking', (field) => {
    query = field.query;
    return null;
  });
  const refresh = listener('Refresh', listened('A'));
  const { surface } = showForm(
    box('A', '', 'Key="OWNER" Initial="O\'Brien"') +
      box('B', refresh, 'Label="Of $(A), $(STOREYS)$( A)"') +
      `<Field Name="Q" Type="Asking" Query="NAME='$(A)'"><Listeners>${refresh}</Listeners></Field>` +
      `<Field Name="STOREYS" Type="TextBox"/>
      <Group Name="ITEMS" Key="G" Type="Group"><ChildField Name="C" Type="TextBox" Label="Is $(ITEMS.C)"><Listeners>${refresh}</Listeners></ChildField></Group>`,
    { record: recordOf({ STOREYS: 2, G: [{ C: 'one' }, { C: 'two' }] }) },
  );
  const labels = [...surface.querySelectorAll('label')].map(({ textContent }) => textContent);
  // An alias with a space inside, "$( A)", is left as text. The group's key G differs from its
  // name ITEMS, so Refresh has to put the single section under both for "$(ITEMS.C)" to give "one"
  // and "two".
  expect(labels).toEqual(['', "Of O'Brien, $( A)", '', 'Is one', 'Is two']);
  // Only in a query is the quote doubled, because the value lands inside a quoted literal; the
  // label above keeps "O'Brien".
  expect(query).toBe("NAME='O''Brien'");
});

test('Refresh fills what the definition says, and leaves what somebody has entered', () => {
  const refreshed = (name: string, type: string, more = '') =>
    `<Field Name="${name}" Type="${type}" ${more}><Listeners>${listener('Refresh', listened('A'))}</Listeners></Field>`;
  const { find, submit } = showForm(
    box('A') +
      refreshed('NOTE', 'TextArea') +
      refreshed('SHOWN', 'ReadOnly') +
      refreshed('TYPED', 'TextBox') +
      refreshed('MADE', 'TextBox', 'Initial="Of $(A)"'),
    { record: recordOf({ A: 'a', NOTE: 'costs $(A)', SHOWN: '$(A)' }) },
  );
  enter(find('#TYPED'), '$(A)');
  // Only MADE is filled: its text is the definition's Initial and the record has nothing for it.
  // The same characters from the record or the keyboard are content and stay.
  expect(submit().values).toMatchObject({ NOTE: 'costs $(A)', TYPED: '$(A)', MADE: 'Of a' });
  expect(find('.colon').textContent).toBe('$(A)');
});

test('a listener that is missing or fails leaves the field as it is', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  publish(`${OURS}.Listeners.Failing`, () => {
    throw new Error('no');
  });
  const { surface } = showForm(
    box('A', '', 'Initial="a"') +
      box('B', listener('Absent', listened('A'))) +
      box('C', listener('Failing', listened('A'))),
  );
  expect(surface.querySelectorAll('input[type=text]')).toHaveLength(3);
  // One message is for the name that can't be found, the other for the error that runListeners
  // catches before it returns the props unchanged.
  expect(log).toHaveBeenCalledTimes(2);
  vi.restoreAllMocks();
});
