/*
 * These tests drive date, time and datetime fields through a whole form: showForm draws a
 * definition over a record, enter types into an input, and submit gives back the values or the
 * errors. They hold the fields to one idea: a date is what the user saw on the clock, so an edit
 * replaces only the part that differs, and a change of time zone leaves the rest as it read. Tests
 * that depend on a zone run their form inside inTimeZone. The others compare with dates made in
 * local time.
 */
import { beforeEach, expect, test } from 'vitest';
import { enter, openFormWorld, recordOf, showForm } from '../../../testing/form-world.ts';
import { inTimeZone } from '../../../testing/time-zone.ts';
import { formatDateByMask } from '../../cards/templates/date-mask.ts';
import { clone } from '../../foundation/util/copies.ts';
import { readDateText, writeDateTime } from '../../records/answers/date-texts.ts';
import { isSameContent } from '../../records/as-read.ts';
import { valueText } from './value-text.ts';

beforeEach(openFormWorld);

// The first two pairs fail if the parts of a date are set one after the other. Day 31 set while
// the month is still February 2019 lands on 3 March, and February set while the day is still 30
// lands on 1 March. The third needs the year written with four digits, as "0987", to be shown in
// the input.
test.each([
  ['2019-02-10T00:00:00', '2019-03-31', '2019-03-31T00:00:00'],
  ['2019-04-30T08:15:40', '2020-02-29', '2020-02-29T08:15:40'],
  ['0987-05-01T00:00:00', '2019-06-15', '2019-06-15T00:00:00'],
])('a date over %s takes %s and keeps the time of day', (held, picked, expected) => {
  const { find, submit } = showForm('<Field Name="DAY" Type="Date"/>', {
    record: recordOf({ DAY: new Date(held) }),
  });
  expect(find('#DAY').value).toBe(held.slice(0, 10));
  // Nothing was typed yet, so the same moment must come back, its time of day included, though the
  // input shows the day alone.
  expect(submit().values.DAY).toEqual(new Date(held));
  enter(find('#DAY'), picked);
  expect(submit().values.DAY).toEqual(new Date(expected));
});

test('a day that begins at one o’clock, since the clock is put forward, hands that on to no other day', () =>
  inTimeZone('Africa/Cairo', () => {
    // Cairo has no midnight on 24 April 2026, so this date is 01:00. Carried over like an ordinary
    // time of day, that hour would make the next pick 01:00 on 4 May.
    const { find, submit } = showForm('<Field Name="DAY" Type="Date"/>', {
      record: recordOf({ DAY: new Date(2026, 3, 24) }),
    });
    enter(find('#DAY'), '2026-05-04');
    expect(submit().values).toEqual({ DAY: new Date(2026, 4, 4) });
  }));

test('a date that was chosen or read before the phone came to another time zone stays what it was', async () => {
  const fields = '<Field Name="DAY" Type="Date"/><Field Name="NEXT" Type="DateTime"/>';
  let values: Record<string, any> = {};
  await inTimeZone('America/New_York', () => {
    const { find, submit } = showForm(fields, {
      record: recordOf({ NEXT: readDateText('2027-03-20 10:30') }),
    });
    enter(find('#DAY'), '2027-03-05');
    // The values go through clone, so a copy has to keep the clock face as well as the date it was
    // made from.
    values = clone(submit().values);
  });
  // There, the clock was put forward in the hours between the two.
  await inTimeZone('Europe/Berlin', () => {
    values.EARLY = readDateText('2027-03-14 05:00');
  });
  await inTimeZone('America/Chicago', () => {
    // 05:00 in Berlin is 22:00 on 13 March in Chicago. Adding the seven hours between the zones
    // would give 06:00, since Chicago skips an hour that night.
    expect(writeDateTime(values.EARLY)).toBe('2027-03-14T05:00:00');
    expect(valueText(values.EARLY)).toBe('March 14, 2027 at 5:00 AM');
    expect(formatDateByMask(values.EARLY, 'M/D h')).toBe('3/14 5');
    // Midnight in New York is 23:00 on 4 March in Chicago, so a plain local reading would name the
    // day before.
    expect(writeDateTime(values.DAY)).toBe('2027-03-05T00:00:00');
    expect(isSameContent(values.DAY, '2027-03-05')).toBe(true);
    expect(writeDateTime(values.NEXT)).toBe('2027-03-20T10:30:00');
    const { find, submit } = showForm(fields, { record: recordOf(values) });
    enter(find('#DAY'), '2027-07-06');
    expect(writeDateTime(submit().values.DAY)).toBe('2027-07-06T00:00:00');
  });
});

test('a date that is cleared is null, and one that is left alone stays as it was', () => {
  const { find, submit } = showForm(
    '<Field Name="DAY" Type="Date"/><Field Name="TOLD" Type="Date" Initial="soon"/>',
    {
      record: recordOf({ DAY: new Date(2019, 4, 1) }),
    },
  );
  // TOLD gets the focus but no entry. Its text can't be shown as a date, yet leaving it hands
  // undefined to onBlur and not null, so the text survives.
  find('#TOLD').focus();
  enter(find('#DAY'), '');
  expect(submit().values).toEqual({ DAY: null, TOLD: 'soon' });
});

test.each(['America/New_York', 'Asia/Tokyo'])(
  'in %s, the first and the last day that are allowed can be picked',
  (zone) =>
    inTimeZone(zone, () => {
      // The limits must be read as local days. As UTC, "2026-05-06" would be 20:00 on 5 May in New
      // York and shut out the last day, while "2026-05-04" would be 09:00 in Tokyo and shut out
      // the first.
      const limits = '<Parameter Name="min" Value="2026-05-04"/><Parameter Name="max" Value="2026-05-06"/>';
      const validators = `<Validators><Validator Class="Qel.Toolkit.UI.StatorForm.Validators.Date">${limits}</Validator></Validators>`;
      const { find, submit } = showForm(`<Field Name="DAY" Type="Date">${validators}</Field>`);
      const isAllowed = (day: string) => {
        enter(find('#DAY'), day);
        return !submit().errors;
      };
      const days = ['2026-05-03', '2026-05-04', '2026-05-06', '2026-05-07'];
      expect(days.map(isAllowed)).toEqual([false, true, true, false]);
    }),
);

test('a field for dates hands out dates, also those that it began with as texts, and after an error too', () => {
  const people = JSON.stringify([{ BORN: '1990-02-03T00:00:00', NAME: '2026-05-04' }]);
  const required =
    '<Validators><Validator Class="Qel.Toolkit.UI.StatorForm.Validators.Required"/></Validators>';
  const { find, submit } = showForm(
    `<Field Name="WHO" Type="TextBox">${required}</Field>
     <Field Name="DAY" Type="Date" Initial="2026-05-04"/><Field Name="TOLD" Type="TextBox" Initial="2026-05-04"/>
     <Group Name="PEOPLE" Type="Group"><ChildField Name="BORN" Type="Date"/><ChildField Name="NAME" Type="TextBox"/></Group>`,
    { record: recordOf({ PEOPLE: people }) },
  );
  // The first submit fails on WHO, and the one after it must still turn texts into dates. NAME and
  // TOLD look like dates too, but stay texts because their fields are text boxes.
  expect(submit().errors).toHaveProperty('WHO');
  enter(find('#WHO'), 'Ada');
  expect(submit().values).toMatchObject({
    DAY: new Date(2026, 4, 4),
    TOLD: '2026-05-04',
    PEOPLE: [{ BORN: new Date(1990, 1, 3), NAME: '2026-05-04' }],
  });
});

test('a moment is complete with its date and its time, and an error until then', () => {
  const { find, submit, surface } = showForm(
    '<Field Name="AT" Type="DateTime" Label="At" DateLabel="Day" HelpText="Local time"/>',
  );
  const [day, time] = surface.querySelectorAll('input[type="date"], input[type="time"]') as any;
  expect([...surface.querySelectorAll('label')].map((label) => label.textContent)).toEqual(['Day', 'At']);
  expect(submit().values).toEqual({ AT: undefined });

  enter(day, '2025-12-25', false);
  // Going from one input to the other doesn't leave the field, so no error may show yet.
  time.focus();
  expect(find('small.error')).toBeNull();
  expect(submit().errors).toEqual({ AT: ' [ Value is not a date ] ' });
  expect([day.value, time.value]).toEqual(['2025-12-25', '']);
  // Only the input that is still empty carries the message; the day that was entered stays as it
  // is.
  expect([document.activeElement, surface.querySelectorAll('small.error').length]).toEqual([time, 1]);

  enter(time, '14:20');
  expect(submit().values).toEqual({ AT: new Date(2025, 11, 25, 14, 20) });
  enter(day, '', false);
  enter(time, '');
  expect(submit().values).toEqual({ AT: null });
});

test('a half-typed date is an error, although the browser calls it empty', () => {
  const { find, submit } = showForm('<Field Name="DAY" Type="Date"/>');
  // A browser gives an empty value for a half-typed date, so badInput is the one sign that
  // something was begun.
  Object.defineProperty(find('#DAY'), 'validity', { configurable: true, value: { badInput: true } });
  find('#DAY').focus();
  expect(submit().errors).toEqual({ DAY: ' [ Value is not a date ] ' });
});

test('a text box holds dates and lists as they can be read again', () => {
  const values = { DAY: new Date(2025, 9, 12), AT: new Date(2025, 9, 12, 14, 35), PEOPLE: [{ NAME: 'Ann' }] };
  const { surface } = showForm(
    Object.keys(values)
      .map((name) => `<Field Name="${name}" Type="TextBox"/>`)
      .join(''),
    { record: recordOf(values) },
  );
  const texts = [...surface.querySelectorAll<HTMLInputElement>('[type=text]')].map((input) => input.value);
  // A date at midnight is written without a time, any other with hours and minutes, and a list as
  // JSON.
  expect(texts).toEqual(['2025-10-12', '2025-10-12 14:35', '[{"NAME":"Ann"}]']);
});
