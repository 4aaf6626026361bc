/*
 * Drives fresh `UndoManager` instances through groups, operations, undo and redo, with a small
 * form as the object being changed. Each write files the old value first and then changes the
 * field, so the form's fields show what a restore did, while the stacks and the alerts in the
 * document show what the manager kept or reported. No outlet is connected, so nothing is
 * persisted.
 */
import { beforeEach, expect, test } from 'vitest';
import { FieldMemento, ViewMemento } from './mementos.ts';
import { UndoManager } from './operation-manager.ts';

/** A form whose fields can be undone. */
class Form {
  fields: Record<string, unknown> = {};

  getClassName() {
    return 'Form';
  }

  /**
   * The manager files the returned memento for the way back, and throws if there is none. The
   * current value must therefore be read before it is overwritten.
   */
  restoreState({ n, v }: FieldMemento) {
    const replaced = new FieldMemento(n, this.fields[n]);
    this.fields[n] = v;
    return replaced;
  }

  /** Changes a field in an operation of its own. */
  write(manager: UndoManager, name: string, value: unknown) {
    // The memento has to be made before the assignment below, or undo would restore the new value.
    manager._saveStateInOp(`write ${name}`, new FieldMemento(name, this.fields[name]), this);
    this.fields[name] = value;
  }
}

const openAlerts = () =>
  [...document.querySelectorAll('[role=alertdialog]')].map((alert) => alert.textContent);

beforeEach(() => {
  // Alerts stay in the document after a test, and would be counted by the next one that looks at
  // them.
  for (const alert of document.querySelectorAll('[role=alertdialog]')) alert.remove();
});

test('a closed group is undone as a whole, and each member returns to its first state', () => {
  const manager = new UndoManager();
  const form = new Form();
  form.fields = { owner: 'Ada', area: 1 };
  manager.beginOperationGroup('edit');
  for (const owner of ['Bo', 'Cy', 'Di']) form.write(manager, 'owner', owner);
  form.write(manager, 'area', 2);
  manager.endOperationGroup();
  // Four writes collapse to two entries: 'Ada' for `owner`, since the states 'Bo' and 'Cy' are
  // newer, and 1 for `area`.
  expect(manager._undoStack.getTopElement()!.getTopElement()!.getCount()).toBe(2);

  manager.undo();
  expect(form.fields).toEqual({ owner: 'Ada', area: 1 });
  expect(manager.canRedo()).toBe(true);
  manager.redo();
  expect(form.fields).toEqual({ owner: 'Di', area: 2 });
  manager.undo();
  // A newly saved state empties the redo stack, because the undone changes no longer follow from
  // the present state.
  form.write(manager, 'area', 3);
  expect(manager.canRedo()).toBe(false);
});

test('inside an open group, one undo takes back one operation; the last one ends the group', () => {
  const manager = new UndoManager();
  const form = new Form();
  manager.beginOperationGroup('edit');
  form.write(manager, 'a', 1);
  form.write(manager, 'b', 2);
  manager.undo();
  // Only `b` goes back: in the open group a restore stops after one operation.
  expect(form.fields).toEqual({ a: 1, b: undefined });
  expect(manager.isGroupOpen()).toBe(true);
  manager.undo();
  expect(form.fields.a).toBeUndefined();
  expect(manager.isGroupOpen()).toBe(false);
});

test('a cancelled group is taken back silently and for good, and leaves earlier groups alone', () => {
  const manager = new UndoManager();
  const form = new Form();
  manager.beginOperationGroup('first');
  form.write(manager, 'a', 1);
  manager.endOperationGroup();
  manager.beginOperationGroup('empty');
  manager.cancelOperationGroup();
  expect(manager.getUndoName()).toBe('first');
  manager.beginOperationGroup('second');
  form.write(manager, 'a', 2);
  manager.cancelOperationGroup();
  expect(form.fields.a).toBe(1);
  expect([manager.canRedo(), manager.isGroupOpen(), manager.getUndoName()]).toEqual([false, false, 'first']);
  expect(openAlerts()).toEqual([]);
});

test('operations nest, and an empty one leaves nothing behind', () => {
  const manager = new UndoManager();
  const outer = manager.beginOperation('outer');
  expect(manager.beginOperation('inner')).toBe(outer);
  // The inner begin raised the nesting count of `outer` to 1, so the first end only lowers it; the
  // second ends the operation and removes it with its group.
  expect(manager.endOperation(outer)).toBe(true);
  expect(manager.endOperation(outer)).toBe(false);
  expect(manager._undoStack.getCount()).toBe(0);
  expect(manager.undo()).toBe(false);
  expect(openAlerts()).toEqual([expect.stringContaining('No operation to undo')]);
});

test('closing a group around an open operation closes it without that operation', () => {
  const manager = new UndoManager();
  const form = new Form();
  manager.beginOperationGroup('group');
  form.write(manager, 'a', 1);
  const open = manager.beginOperation('still open');
  manager.saveState(new FieldMemento('b', undefined), form);
  expect(manager.endOperationGroup()).toBe(true);
  expect(manager.getCurrentOperation()).toBe(open);
  // The open operation is lifted out before the collapse, then filed in a group of its own, named
  // after it.
  expect(manager._undoStack.stack.map((group) => group.getName())).toEqual(['group', 'still open']);
});

test('the undo stack keeps the newest hundred groups', () => {
  const manager = new UndoManager();
  const form = new Form();
  for (let index = 0; index < 101; index++) {
    manager.beginOperationGroup(`group ${index}`);
    form.write(manager, 'a', index);
    manager.endOperationGroup();
  }
  expect(manager._undoStack.getCount()).toBe(100);
  // Closing the 101st group exceeds the limit of 100, so the oldest, 'group 0', is removed from
  // the bottom.
  expect(manager._undoStack.getByIndex(0)!.getName()).toBe('group 1');
});

test('misuse is refused with its reason and leaves the manager ready', () => {
  const manager = new UndoManager();
  const form = new Form();
  manager.beginOperationGroup('a');
  expect(() => manager.beginOperationGroup('b')).toThrow(/'b' occurred before endOperationGroup 'a'/);
  form.write(manager, 'x', 1);
  manager.endOperationGroup();
  // The memento was stamped 'Form' when it was saved, so the changed name makes undo throw before
  // it restores anything.
  form.getClassName = () => 'Other';
  expect(() => manager.undo()).toThrow("getClassName:Other doesn't match with memento._iStatefulName :Form");
  expect(manager.isBusy()).toBe(false);
  expect(() => manager.saveState(new ViewMemento(1, 2, 3), form)).toThrow('No operation is open');
});
