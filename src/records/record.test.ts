/*
 * Exercises Record through its public methods, with record sets joining in for links and chained
 * sets. Most cases set values through val and then check what is read back, which events were
 * heard or what lastRecordChangeObj holds. Calculated fields are driven by script texts, so the
 * script host is loaded before the first test. Each test builds its own records, so no case
 * depends on another.
 */
import { beforeAll, describe, expect, test, vi } from 'vitest';
import { evaluate, loadScriptHost } from '../platform/scripts/script-host.ts';
import { FieldTypes } from './answers/field-types.ts';
import { Record } from './record.ts';
import { RecordSet } from './record-set.ts';

beforeAll(loadScriptHost);

/**
 * Without keyFields the key is the value of _QEL_ID, so records meant for a set need that field:
 * two without it would share the key text "undefined" and replace each other.
 */
function recordWith(values: { [name: string]: unknown }, keyFields?: string | string[]): Record {
  const record = new Record(keyFields, 'Land/Parcels');
  for (const [name, value] of Object.entries(values)) record.setByName(name, value);
  return record;
}

// A single key field gives its value untouched, hence the number 5 and not "5". Several are joined
// as texts, so null and a missing field give different keys.
test.each([
  ['nothing', undefined, '17'],
  ['one name', 'APN', 5],
  ['two names, one of them empty', ['APN', 'NOTE'], '5+*+null'],
  ['two names, one of them never set', ['APN', 'OWNER'], '5+*+undefined'],
  ['an empty list', [], undefined],
])('the key of a record with %s as key fields', (_given, keyFields, key) => {
  expect(recordWith({ _QEL_ID: '17', APN: 5, NOTE: null }, keyFields).getKey()).toBe(key);
});

describe('a set through val', () => {
  test('is announced when it changes something, and described in any case', () => {
    const record = new Record();
    const heard: unknown[] = [];
    record.valueChanged.addCallback(({ fields }) => heard.push({ ...fields }));

    record.val('A', 5);
    record.val('A', 5);
    expect(record.lastRecordChangeObj).toBeNull();
    record.val('A', 6, false);
    expect(record.lastRecordChangeObj?.fields.A).toEqual({ oldValue: 5, newValue: 6, isTransactable: true });
    // B was never set, so its old value is undefined. The comparison is strict, so undefined to
    // null counts as a change.
    record.val('B', null);

    expect(heard).toEqual([
      { A: { oldValue: undefined, newValue: 5, isTransactable: true } },
      { B: { oldValue: undefined, newValue: null, isTransactable: true } },
    ]);
  });

  test('of several fields is announced once', () => {
    const record = recordWith({ C: 3 });
    const listener = vi.fn();
    record.valueChanged.addCallback(listener);

    // C already holds 3 and drops out of the event. B is unwrapped because its entry has an own
    // member "value"; its 0 must survive as a real value.
    record.setVals({ A: 1, B: { value: 0, type: FieldTypes.Int }, C: 3 });

    expect(record.getDataTypeByName('B')).toBe('int');
    expect(listener).toHaveBeenCalledOnce();
    expect(Object.keys(listener.mock.calls[0][0].fields)).toEqual(['A', 'B']);
  });

  test('refuses names that every object carries, and functions', () => {
    const record = new Record();
    expect(() => record.val('toString', 1)).toThrow('Invalid Property Name: "toString"');
    expect(() => record.val('A', () => 1)).toThrow('Property Values cannot be functions!');
    // Reading is not refused as setting is, so the field map itself must not inherit
    // "constructor". The count of 0 shows that the refusals came before anything was stored.
    expect(record.val('constructor')).toBeUndefined();
    expect(record.getCount()).toBe(0);
  });
});

test('a typed read gives the geometry once and keeps it', () => {
  const record = new Record();
  record.val('GEOMETRY', 'POINT(1 2)', FieldTypes.Geometry);
  record.val('SIZE', 5, FieldTypes.Int);

  // The first typed read parses the text and stores the geometry object in its place, so the later
  // reads meet the object and skip the parsing.
  const point = record.val('GEOMETRY', FieldTypes.Geometry);
  expect(String(point)).toBe('POINT(1 2)');
  expect(record.val('GEOMETRY')).toBe(point);
  expect(record.val('GEOMETRY', FieldTypes.String)).toBe('POINT(1 2)');
  expect(record.val('SIZE', FieldTypes.String)).toBe('5');
  // A type other than the recorded one is accepted only when it is String; even int to double
  // throws.
  expect(() => record.val('SIZE', FieldTypes.Double)).toThrow(
    'Conversion from "int" to "double" is not supported',
  );
});

describe('a calculated field', () => {
  test('follows its base fields, and computes only when one was set', () => {
    const record = new Record();
    record.val('C', null, "record.val('A') + record.val('B')");
    // The initial null makes the field due, but A and B are still undefined, so the script is not
    // run and the null stays.
    expect(record.val('C')).toBeNull();

    record.val('A', 1);
    record.val('B', 2);
    expect(record.val('C')).toBe(3);
    // The field map is live: a change there is no set, so nothing is due.
    record.toJSON().record.A = 100;
    expect(record.val('C')).toBe(3);
    // Forces the calculation although no base field is marked as set: 100 + 2 gives 102.
    record.refresh();
    expect(record.val('C')).toBe(102);
    expect(record.val('C', 7)).toBe(false);
    expect(record.val('C')).toBe(102);
  });

  test.each(['C then D', 'D then C'])(
    'counts the base fields of those that it reads, defined %s',
    (order) => {
      const record = recordWith({ A: 1, B: 2 });
      const definitions: { [name: string]: () => void } = {
        C: () => record.val('C', null, FieldTypes.Int, "record.val('A') + record.val('B')"),
        D: () => record.val('D', null, "record.val('C') * 2", { autoUpdate: false }),
      };
      for (const name of order.split(' then ')) definitions[name]();

      // Defined second, D takes over the base fields of C at once. Defined first, it lists C
      // itself until C becomes calculated and is replaced there by A and B. Without this, setting
      // A would not mark D, which would stay at 6 instead of (10 + 2) * 2 = 24.
      expect(record.getBaseFields('D')).toEqual(['A', 'B']);
      expect(record.val('D')).toBe(6);
      record.val('A', 10);
      expect(record.val('D')).toBe(24);
    },
  );

  test('that fails is null after a change, and else keeps its value', () => {
    const record = recordWith({ A: { size: 4 } });
    record.val('C', null, "record.val('A').size.toFixed(1)");
    expect(record.val('C')).toBe('4.0');
    record.toJSON().record.A = null;
    record.refresh();
    // The script throws on null, but refresh forced it without a base field being marked, so the
    // old result stands. Setting A through val marks the field, and the next failure gives null.
    expect(record.val('C')).toBe('4.0');
    record.val('A', 5);
    expect(record.val('C')).toBeNull();
  });

  test('that needs itself is null', () => {
    const record = new Record();
    record.val('A', null, "record.val('A') + 1");
    record.val('C', null, "(record.val('D') || 0) + 1");
    record.val('D', null, "(record.val('C') || 0) + 1");
    // Re-entering a running calculation marks every calculation from that one inward, and marked
    // ones end as null. Without the marks, C would read D as 1 and become 2, a result that depends
    // on which field is read first.
    expect([record.val('A'), record.val('C'), record.val('D')]).toEqual([null, null, null]);
  });

  test('reaches nothing but the record', () => {
    const record = recordWith({ A: 1 });
    // typeof does not throw for an unknown name, so a missing global shows up as text in the
    // result.
    record.val('C', null, "record.val('A') + typeof window + typeof document");
    expect(record.val('C')).toBe('1undefinedundefined');
  });
});

describe('links', () => {
  test('pass on the changes of the set that stands there now', () => {
    const [former, owners] = [new RecordSet(), new RecordSet()];
    const record = new Record();
    record.addLink('owners', former);
    record.addLink('owners', owners);
    const heard: string[] = [];
    record.valueChanged.addCallback((event) => heard.push(event.eventType ?? 'values'));

    former.setRecord(recordWith({ _QEL_ID: 1 }));
    const owner = recordWith({ _QEL_ID: 2 });
    owners.setRecord(owner);
    owner.val('NAME', 'Ana Lu');

    // Adding the second set under the same name took the callbacks off the first, so its new
    // record is not heard. The change of NAME arrives through onRecordChange and has no eventType.
    expect(heard).toEqual(['recordAdded', 'values']);
    expect(() => record.addLink('valueOf', owners)).toThrow('Invalid Link Name: "valueOf"');
    expect(() => record.addLink('none', null!)).toThrow('Link RecordSet must be an object!');
  });

  test('that lead back are copied, written out and told of a change once', () => {
    const [parcel, owner] = [recordWith({ _QEL_ID: 1 }), recordWith({ _QEL_ID: 2 })];
    const [parcels, owners] = [new RecordSet(), new RecordSet()];
    parcels.setRecord(parcel);
    owners.setRecord(owner);
    parcel.addLink('owners', owners);
    owner.addLink('parcels', parcels);

    const copy = parcel.clone();
    const ownerCopy = copy.getProperty('link').owners.getByIndex(0);
    expect(ownerCopy).not.toBe(owner);
    expect(ownerCopy.getProperty('link').parcels.getByIndex(0)).toBe(copy);
    expect(parcel.toJSON().owners[0].parcels[0].record._QEL_ID).toBe(1);

    const heard = vi.fn();
    for (const record of [parcel, owner]) record.valueChanged.addCallback(heard);
    parcel.val('APN', 5);
    // The event goes from parcel through parcels to owner, and through owners back to parcel,
    // which recognises the same event object and stops. Each record is heard once.
    expect(heard).toHaveBeenCalledTimes(2);
  });

  // One nested call per link could exhaust the call stack on 3000 records. The outermost record
  // has the id 2999, so the one behind its link is 2998.
  test('of a copy can be read by scripts, however long the chain of links is', () => {
    let record = recordWith({ _QEL_ID: 0 });
    for (let id = 1; id < 3000; id++) {
      const next = new RecordSet();
      next.setRecord(record);
      record = recordWith({ _QEL_ID: id });
      record.addLink('next', next, true);
    }
    const script = "record.getProperty('link').next.getByIndex(0).getKey()";
    expect(evaluate(script, { record: record.clone() })).toBe(2998);
  });
});

test('a copy has its own values and shares the chained record sets unless it is deep', () => {
  const source = recordWith({ A: { list: [1] }, WHEN: new Date(0) }, ['A', 'WHEN']);
  const chained = { Owners: new RecordSet() };
  source.setProperty('chainedRecordSets', chained);

  const copy = source.clone();
  const deepCopy = source.clone(true);
  copy.val('A').list.push(2);
  copy.val('NEW', 1);
  // The getter hands out the key array itself, so this would reach the source if the copy did not
  // have its own array.
  copy.getCompositeKeyField().push('NEW');

  expect(source.val('A').list).toEqual([1]);
  expect(source.getNames()).toEqual(['A', 'WHEN']);
  expect(source.getCompositeKeyField()).toEqual(['A', 'WHEN']);
  expect(copy.getProperty('chainedRecordSets')).toBe(chained);
  expect(deepCopy.getProperty('chainedRecordSets').Owners).toBeInstanceOf(RecordSet);
  expect(deepCopy.getProperty('chainedRecordSets').Owners).not.toBe(chained.Owners);
});

test('a property is announced also when it stays the same', () => {
  const record = new Record();
  const heard: unknown[] = [];
  record.propertyChanged.addCallback(({ oldValue, newValue }) => heard.push([oldValue, newValue]));
  record.setProperty('RowNumber', 4);
  record.setProperty('RowNumber', 4);
  // An empty name is ignored without an error or an event.
  record.setProperty('', 5);
  expect(heard).toEqual([
    [undefined, 4],
    [4, 4],
  ]);
  expect(record.getRowNumber()).toBe(4);
});
