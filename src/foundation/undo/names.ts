/*
 * Hands the memento classes, the stack class and the one shared manager to the name registry when
 * the module loads. Every memento class gets a dotted path and a bare global name; the last two
 * get only a path.
 */
import { publish, publishGlobal } from '../names/names.ts';
import {
  DataSetMemento,
  DrawingMemento,
  EditMemento,
  FieldMemento,
  Memento,
  NameValueMemento,
  RecordMemento,
  RecordSetModifiedMemento,
  ValueMemento,
  ViewMemento,
} from './mementos.ts';
import { OperationManager } from './operation-manager.ts';
import { NamedStack } from './operations.ts';

publish('Qel.Core.Memento', Memento);
publishGlobal('Memento', Memento);
const mementos = {
  FieldMemento,
  NameValueMemento,
  DataSetMemento,
  ViewMemento,
  ValueMemento,
  DrawingMemento,
  EditMemento,
  RecordMemento,
  RecordSetModifiedMemento,
};
// The keys of `mementos` become the public names.
for (const [name, memento] of Object.entries(mementos)) {
  publish(`Qel.Core.Memento.${name}`, memento);
  publishGlobal(name, memento);
}
publish('Qel.Core.NamedStack', NamedStack);
publish('Qel.Core.OperationManager', OperationManager);
