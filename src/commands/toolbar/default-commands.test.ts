import { expect, test } from 'vitest';
import { RecordMemento, RecordSetModifiedMemento } from '../../foundation/undo/mementos.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { Record } from '../../records/record.ts';
import { DefaultCommands } from './default-commands.ts';

/** As a layer does it: what was made is taken away, and the other way round. */
const layer = {
  getClassName: () => 'Layer',
  restoreState(memento: any) {
    if (memento instanceof RecordSetModifiedMemento) {
      // The two states change places, so the way back holds the older one as its record.
      return new RecordSetModifiedMemento(memento.oldRecord, memento.record, 'MX');
    }
    return new RecordMemento(memento.record, 'MX', memento.action === 'Insert' ? 'Delete' : 'Insert');
  },
};

function recordOf(resource: string, id: string): Record {
  const record = new Record(['_QEL_ID']);
  record.setResourceName(resource);
  record.val('_QEL_ID', id);
  return record;
}

test('undo and redo say what they are about', () => {
  const [inspection, contact] = [recordOf('Acct.ida/Inspections', '1'), recordOf('Acct.ida/Contacts', '2')];
  const save = (memento: RecordMemento | RecordSetModifiedMemento) =>
    OperationManager._saveStateInOp(memento.action, memento, layer);
  // Three entries concern two records. The inspection is made and then changed, which counts once,
  // as new; with the contact that gives "new inspection and 1 more".
  OperationManager.beginOperationGroup('visit');
  save(new RecordMemento(inspection, 'MX', 'Insert'));
  save(new RecordSetModifiedMemento(inspection, inspection, 'MX'));
  save(new RecordSetModifiedMemento(contact, contact, 'MX'));
  OperationManager.endOperationGroup();
  OperationManager.beginOperationGroup('away');
  save(new RecordMemento(contact, 'MX', 'Delete'));
  OperationManager.endOperationGroup();

  // Whoever may not delete marks the record as deleted.
  const marked = inspection.clone();
  marked.val('_STATUS', 'Deleted');
  OperationManager.beginOperationGroup('marked');
  save(new RecordSetModifiedMemento(marked, inspection, 'MX'));
  OperationManager.endOperationGroup();

  const { Undo, Redo } = DefaultCommands as any;
  // Undo starts with the newest group, and redo with the one undone last, so the second three
  // texts mirror the first three.
  const told = [Undo, Undo, Undo, Redo, Redo, Redo].map((Command) => {
    new Command().exec();
    // Earlier toasts may still be on the page, so the last one is read.
    return [...document.querySelectorAll('.toast')].at(-1)?.textContent;
  });
  expect(told).toEqual([
    'Undone: deleted inspection',
    'Undone: deleted contact',
    'Undone: new inspection and 1 more',
    'Done again: new inspection and 1 more',
    'Done again: deleted contact',
    'Done again: deleted inspection',
  ]);
});
