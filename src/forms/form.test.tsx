/*
 * Tests whole forms in a browser, from the definition's markup to the values and messages handed
 * out. Most cases open a form through `showForm`, enter something and look at the page, at the
 * result of `submit` or at the store. Others replace the connection or a validator with one whose
 * answers the test holds back, to fix the order in which things arrive. Each test starts from a
 * world opened anew, and spies are restored after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { enter, formsState, openFormWorld, recordOf, showForm } from '../../testing/form-world.ts';
import { publish } from '../foundation/names/names.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { registerWidget } from './fields/registry.ts';
import { INCOMPLETE_VALUE } from './validation/incomplete-value.ts';

/**
 * The form hands the message out in brackets, so "Enter it" is expected below as " [ Enter it ] ".
 */
const REQUIRED = (message = 'Enter it') =>
  `<Validators><Validator Class="Qel.Toolkit.UI.StatorForm.Validators.Required" Message="${message}"/></Validators>`;

beforeEach(openFormWorld);
afterEach(() => vi.restoreAllMocks());

test('a form over a record hands out what was entered, and its record before that', () => {
  const record = recordOf({ OWNER: 'Ida', STOREYS: 2 });
  const { form, find, submit, surface } = showForm(
    `<Field Name="OWNER" Type="TextBox" Label="Owner"/>
     <Row><Field Name="NOTE" Type="TextArea" Size="6" Rows="5"/><Field Name="STOREYS" Type="textbox" Size="6"/></Row>
     <Field Name="SECRET" Type="TextBox" Hidden="TRUE" Initial="s"/>
     <Field Name="KEPT" Type="TextBox" IsHidden="True" Initial="k"/>`,
    { record, dialogTitle: 'Visit' },
  );
  const log: unknown[] = [];
  form.commandExecuted.addCallback((notice) => log.push(notice.record));
  expect(find('h1').textContent).toBe('Visit');
  expect(find('textarea').getAttribute('rows')).toBe('5');
  // One for each of the four rows of the definition. That of KEPT counts too: its widget draws
  // nothing, but the row around it stays.
  expect(surface.querySelectorAll('.row')).toHaveLength(4);
  expect(find('#SECRET').closest('section')?.className).toContain('is-collapsed');
  expect(find('#KEPT')).toBeNull();

  enter(find('#NOTE'), 'Fence over the line', false);
  // `Hidden` takes SECRET out of the values, while `IsHidden` only keeps KEPT off the screen.
  // STOREYS was not edited and is still a number.
  expect(submit().values).toEqual({ OWNER: 'Ida', NOTE: 'Fence over the line', STOREYS: 2, KEPT: 'k' });
  expect(log).toEqual([record]);
  form.dispose();
  // Disposing also takes the form's state out of the store.
  expect(formsState()).toEqual({});
  expect(surface.innerHTML).toBe('');
});

test('what is wrong stands below its field once that was left, and a refused form leads from one to the next', async () => {
  const { find, submit, surface } = showForm(
    `<Field Name="NAME" Type="TextBox" Label="Name">${REQUIRED('Enter the name')}</Field>
     <Field Name="YEAR" Type="TextBox"><Validators>
       <Validator Class="Qel.Toolkit.UI.StatorForm.Validators.Length" Message="Four digits"><Parameter Name="Max" Value="4"/></Validator>
       <Validator Class="Qel.Toolkit.UI.StatorForm.Validators.Digits" Message="Digits" isWarning="true"/></Validators></Field>
     <Field Name="AWAY" Type="TextBox" Label="Key" IsHidden="true">${REQUIRED()}</Field>`,
  );
  expect(find('label').className).toBe('is-required');
  // Six characters with letters among them break both rules: the length gives an error, the digits
  // only a warning.
  enter(find('#YEAR'), '19ab33');
  // NAME and AWAY are wrong too, but nobody has touched them yet.
  expect(surface.querySelectorAll('small.error')).toHaveLength(1);
  expect(find('#YEAR-error').textContent).toBe(' [ Four digits ] ');
  expect(find('#YEAR-warning .message-part').textContent).toBe(' [ Digits ] ');
  // Submitting touches all fields. The warning about digits is not among the errors.
  expect(submit().errors).toEqual({
    NAME: ' [ Enter the name ] ',
    YEAR: ' [ Four digits ] ',
    AWAY: ' [ Enter it ] ',
  });
  // The hidden field has no place of its own.
  expect(find('small.error').textContent).toBe('Key:  [ Enter it ] ');
  // The message of the hidden field stands above the others, so it is the first stop. Its
  // `tabIndex` of -1 lets it take the focus.
  expect(document.activeElement).toBe(find('small.error'));
  expect(find('.step-notice').textContent).toBe('3 answers are missing or wrong');
  const next = find<HTMLElement>('.step-notice button');
  await userEvent.click(next);
  expect(document.activeElement).toBe(find('#NAME'));
  // With the focus on the button itself, the way on to YEAR must come from the field remembered
  // last, not from the focus.
  next.focus();
  await userEvent.keyboard('{Enter}');
  expect(document.activeElement).toBe(find('#YEAR'));
  // Any change takes the notice away, although YEAR is still wrong.
  enter(find('#NAME'), 'Ida');
  expect(find('.step-notice')).toBeNull();
  expect(find('#NAME-error')).toBeNull();
});

test('the line with what is missing never covers the field that the keyboard has reached', () => {
  const names = ['A', 'B', 'C', 'D', 'E', 'F'];
  const fields = names.map(
    (name) => `<Field Name="${name}" Type="TextBox" Label="${name}">${REQUIRED()}</Field>`,
  );
  const { find, submit, surface } = showForm(fields.join(''));
  surface.className = 'panel-body';
  // Low enough that six fields have to scroll beneath the notice.
  surface.style.cssText = 'height: 300px; overflow: auto';
  submit();
  // Measured once, so the comparison counts on the notice keeping its place while the fields
  // scroll.
  const line = find('.step-notice').getBoundingClientRect();
  for (const name of names) {
    find(`#${name}`).focus();
    expect(find(`#${name}`).getBoundingClientRect().bottom, name).toBeLessThan(line.top);
  }
});

test('Enter leads to the next field and never submits', async () => {
  const { find } = showForm('<Field Name="A" Type="TextBox"/><Field Name="B" Type="TextBox"/>');
  await userEvent.type(find('#A'), 'one{Enter}');
  await userEvent.keyboard('two{Enter}');
  expect([find('#A').value, find('#B').value]).toEqual(['one', 'two']);
  // After the last field there is none to go to, so the focus leaves the form.
  expect(document.activeElement).toBe(document.body);
  expect(find('small')).toBeNull();
});

test('the first form has the default name, others one of their own, and a given name stays', () => {
  const first = showForm('<Field Name="A" Type="TextBox"/>');
  const second = showForm('<Field Name="A" Type="TextBox"/>');
  const named = showForm('<Field Name="A" Type="TextBox"/>', { formId: 'mine' });
  // The second form finds the branch in use and gets a generated name. Both lists are sorted
  // because that name may fall anywhere.
  expect(Object.keys(formsState()).sort()).toEqual([second.form.formId, 'InputValidator', 'mine'].sort());
  for (const { form } of [first, second, named]) form.dispose();
  // With all forms disposed the branch is empty, and the default name is free again.
  expect(showForm('<Field Name="A" Type="TextBox"/>').form.formId).toBe('InputValidator');
});

test('a touch on a label reaches its own form, also when another one has fields of the same name', () => {
  const content = '<Field Name="A" Type="TextBox" Label="A"/><Field Name="B" Type="CheckBox" Label="B"/>';
  const first = showForm(content);
  const { surface, submit } = showForm(content);
  // Both forms have elements with the ids A and B, and a label that looked its control up in the
  // whole page would reach those of the first form.
  for (const label of surface.querySelectorAll('label')) label.click();
  expect([first.submit().values.B, submit().values.B]).toEqual([undefined, true]);
  surface.querySelector('label')?.click();
  expect(document.activeElement).toBe(surface.querySelector('#A'));
});

test('without a store path the form stays inert, and says why', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // No branch of the store lies at this path, so drawing and validating both return at once and
  // `submit` has nothing to give.
  const { surface, submit } = showForm('<Field Name="A" Type="TextBox"/>', { storePath: 'QEL.NONE' });
  expect([surface.innerHTML, submit()]).toEqual(['', undefined]);
  expect(log).toHaveBeenCalledWith('Form Store Path is invalid. Store path: QEL.NONE');
});

test('a definition that does not come is asked for again, and its absence is told apart', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Taken from the front, one for each request: the first fails, the second brings the definition.
  const answers: unknown[] = [
    new Error('offline'),
    '<Data><Field Name="A" Type="TextBox"/><Template>t.html</Template></Data>',
  ];
  const getFile = vi.fn((_params, success, fail) => {
    const answer = answers.shift();
    // Answers only after the call has returned, and treats all that isn't a text as a failure.
    setTimeout(() => (typeof answer === 'string' ? success(answer) : fail(answer)));
  });
  Connections.MX = { getFile, getJson: vi.fn() } as any;
  const { find, form } = showForm('', { transformerPath: 'Forms/Visit.xml' });
  expect(form.isShown).toBe(false);
  await vi.waitFor(() => expect(find('h2').textContent).toBe('This form could not be loaded'));
  find('button').click();
  await vi.waitFor(() => expect(find('#A')).not.toBeNull());
  expect([form.isShown, find('h2')]).toEqual([true, null]);
  expect(getFile).toHaveBeenCalledWith(
    { file: 'Forms/Visit.xml', outputFormat: 'xml' },
    expect.anything(),
    expect.anything(),
  );

  // A file that doesn't exist won't come later either, so the message blames the form and not the
  // connection.
  answers.push({ Response: { Error: { message: 'File not found' } } });
  const missing = showForm('', { transformerPath: 'Forms/None.xml' });
  await vi.waitFor(() => expect(missing.find('p').textContent).toContain('the form itself'));
  missing.form.dispose();
  expect(missing.surface.innerHTML).toBe('');
});

test('an impatient user gets one form, and keeps what was entered into it', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Holds the callbacks of each request, so that the test decides which one is answered, and when.
  const requests: [success: (text: string) => void, fail: (failure: Error) => void][] = [];
  Connections.MX = { getFile: (_params: object, ...answers: any) => requests.push(answers) } as any;
  const { find, form, submit } = showForm('', { transformerPath: 'Forms/Visit.xml' });
  requests[0][1](new Error('offline'));
  find('button').click();
  // The first click has already cleared the failure message, so the button may be gone.
  find('button')?.click();
  requests[1][0]('<Data><Field Name="A" Type="TextBox"/></Data>');
  enter(find('#A'), 'typed');
  // An answer to a further request, if there was one, must not replace the form that is already in
  // use.
  requests[2]?.[0]('<Data><Field Name="A" Type="TextBox"/></Data>');
  expect(submit().values).toEqual({ A: 'typed' });

  // Drawing on purpose is another matter: a new call of `render` accepts a new definition, and its
  // form takes the place of the old one.
  form.render();
  requests.at(-1)?.[0]('<Data><Field Name="B" Type="TextBox"/></Data>');
  expect([find('#A'), find('#B')?.value]).toEqual([null, '']);
});

test('what is entered while a validator fetches something is validated and handed out as well', async () => {
  const answers: ((isValid: boolean) => void)[] = [];
  // Makes the class available under the name that the definition gives for its validator.
  publish(
    'Qel.Test.Late',
    class {
      validate(_values: object, _name: string, answer: (isValid: boolean) => void) {
        answers.push(answer);
      }
    },
  );
  const { find, submit, form } = showForm(
    `<Field Name="A" Type="TextBox"><Validators><Validator Class="Qel.Test.Late"/></Validators></Field>
     <Field Name="B" Type="TextBox">${REQUIRED()}</Field>`,
  );
  // Meanwhile the others say what they know.
  enter(find('#B'), '');
  // The answer for A is still open, yet the error of B is shown already.
  expect(find('#B-error')).not.toBeNull();
  enter(find('#B'), 'b');
  // Drops the questions asked so far, so that only those of the validation below get an answer.
  answers.length = 0;
  const passed = vi.fn();
  form.validate(passed);
  enter(find('#A'), 'late', false);
  // Answers may be added while the loop runs, because A changed after the validation had begun and
  // has to be checked again.
  while (answers.length > 0) answers.shift()?.(true);
  expect(passed.mock.calls).toEqual([[{ A: 'late', B: 'b' }, {}]]);
  // This validation waits for an answer that nobody gives, so there is no result yet.
  expect(submit()).toBeUndefined();
});

test('a value that arrives after the form has gone enters no other form', () => {
  let report = (_value: unknown) => {};
  registerWidget('late', (field) => {
    // Replaced with each drawing, which is why the function of the first form is put aside before
    // the second one opens.
    report = field.onChange;
    return null;
  });
  const first = showForm('<Field Name="A" Type="Late"/>');
  const reportToFirst = report;
  first.form.dispose();
  const second = showForm('<Field Name="A" Type="Late"/>');
  // Both forms had the same name in turn, so the name alone could not keep this value out of the
  // second.
  reportToFirst('photo');
  expect(second.submit().values).toEqual({ A: undefined });
  // The marker for an unfinished value gives an error of its own, though the field has no
  // validator.
  report(INCOMPLETE_VALUE);
  expect(second.submit().errors).toEqual({ A: ' [ Value is not a date ] ' });
});
