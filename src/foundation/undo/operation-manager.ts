import { showAlert } from '../../platform/widgets/alert.ts';
import { EventManager, type TypedEvent } from '../events/event-manager.ts';
import type { ContextController, IStateful, Memento } from './mementos.ts';
import { type Entry, NamedStack, Operation, OperationGroup } from './operations.ts';

const State = { READY: 0, UNDO: 1, REDO: 2 } as const;

/** Groups that closing a group leaves on the undo stack at most. */
const LIMIT = 100;

/** An error whose text stands in `description` too, where older callers look for it. */
class UndoError extends Error {
  description: string;

  constructor(text: string) {
    super(text);
    this.description = text;
  }
}

/** Hears the answer, the number of rows sent and the number of rows written, and why the others were refused. */
export type PersistSuccess = (answer: any, attempted: number, written: number, refusals?: string) => void;
export type PersistError = (error: any) => void;

interface UndoEvents {
  /** A group is about to be closed. Whoever cancels the event keeps it open. */
  END_GROUP(event: TypedEvent): void;
}

/** The way of closed groups to the data service. */
export interface EditOutlet {
  persist(group: OperationGroup, onSuccess?: PersistSuccess, onError?: PersistError): void;
  /** Sends what waits; the callback hears whether nothing waits any more, and how many edits were not accepted. */
  send(callback?: (isEmpty: boolean, notAccepted: number) => void): void;
  hasPendingTransactions(): boolean;
}

/**
 * The one undo and redo manager. Objects hand it a memento before each change; it files the mementos in operations,
 * and the operations in groups. A group is what one undo takes back and what goes to the data service at once.
 */
export class UndoManager {
  readonly State = State;
  _undoStack = new NamedStack<OperationGroup>('UndoStack');
  _redoStack = new NamedStack<OperationGroup>('RedoStack');
  _currentGroup: OperationGroup | null = null;
  _currentOperation: Operation | null = null;
  _undoInProcess = false;
  _redoInProcess = false;
  _limit = LIMIT;
  _eventManager: EventManager<UndoEvents> | undefined;

  /** Without one, changes stay on the page. */
  private outlet: EditOutlet | undefined;

  /** The room of the edits connects itself here. */
  sendThrough(outlet: EditOutlet): void {
    this.outlet = outlet;
  }

  getEventManager(): EventManager<UndoEvents> {
    this._eventManager ??= new EventManager();
    return this._eventManager;
  }

  isBusy(): boolean {
    return this._undoInProcess;
  }

  getState(): number {
    if (this._redoInProcess) return State.REDO;
    return this._undoInProcess ? State.UNDO : State.READY;
  }

  beginOperationGroup(name?: string): void {
    if (this._undoInProcess) {
      throw new UndoError('OM.beginOperationGroup called during UNDO process. \n--');
    }
    if (this._currentGroup) {
      throw new UndoError(
        `QEV ERROR: beginOperationGroup '${name}' occurred before endOperationGroup ` +
          `'${this._currentGroup.name}'. \n Can Not nest groups \n`,
      );
    }
    const group = new OperationGroup(name);
    group.isOpen = true;
    this._currentGroup = group;
    if (this._currentOperation) {
      const operation = this._undoStack.pop()?.pop();
      if (operation) group.push(operation);
    }
    this._undoStack.push(group);
  }

  /**
   * Closes the open group: keeps the first state of each member, limits the undo stack, and sends the changes. That
   * comes last, since a callback may be called at once and begin the next group.
   */
  endOperationGroup(onSuccess?: PersistSuccess, onError?: PersistError): boolean {
    const group = this._currentGroup;
    if (!group) throw new UndoError(' No group to End.');
    if (this._undoInProcess) throw new UndoError('OM.endOperationGroup called during UNDO process. \n--');
    const operation = this._currentOperation;
    if (operation) {
      if (group.getTopElement() !== operation) {
        throw new UndoError(` Outer operation '${operation.name}' is active. Can not call end group.`);
      }
      group.pop();
      this._currentOperation = null;
    }
    const isClosed = this.closeGroup(group);
    if (operation) {
      this._currentOperation = operation;
      if (isClosed) this.pushAlone(operation);
      else group.push(operation);
    }
    if (isClosed) this.outlet?.persist(group, onSuccess, onError);
    return isClosed;
  }

  private closeGroup(group: OperationGroup): boolean {
    const event = { eventType: 'END_GROUP' as const, source: this, cancel: false };
    this.getEventManager().notify(event);
    if (event.cancel) return false;
    this._collapse();
    if (group.getCount() === 0) {
      const top = this._undoStack.pop();
      if (top && top.getCount() > 0) this._undoStack.push(top);
    }
    group.isOpen = false;
    this._currentGroup = null;
    if (this._undoStack.getCount() > this._limit) this._undoStack.removeByIndex(0);
    return true;
  }

  /** Files an operation outside any open group in a closed group of its own. */
  private pushAlone(operation: Operation): void {
    const group = new OperationGroup(operation.name);
    group.push(operation);
    this._undoStack.push(group);
  }

  /** Sends the transactions that wait for the network. */
  dequeue(callback?: (isEmpty: boolean, notAccepted: number) => void): void {
    if (this.outlet) this.outlet.send(callback);
    else callback?.(true, 0);
  }

  hasPendingTransactions(): boolean {
    return this.outlet?.hasPendingTransactions() ?? false;
  }

  isGroupOpen(): boolean {
    return this._currentGroup !== null;
  }

  beginOperation(name?: string): Operation {
    if (this._undoInProcess) {
      throw new UndoError('OM.beginOperation. Called inside restoreState(). not right.');
    }
    if (this._currentOperation) {
      this._currentOperation._count += 1;
      return this._currentOperation;
    }
    const operation = new Operation(name);
    this._currentOperation = operation;
    if (this._currentGroup) this._currentGroup.push(operation);
    else this.pushAlone(operation);
    return operation;
  }

  cancelOperation(): void {
    if (!this._currentOperation) return;
    this.takeAway(this._currentOperation);
    this._currentOperation = null;
  }

  /** Gives true when only a nesting level was closed, and false when the operation has ended. */
  endOperation(operation: Operation | null): boolean {
    if (operation == null) throw new UndoError('Can not end NULL operation');
    if (!this._currentOperation) throw new UndoError('QEV ERROR: Already ended. No Operation to end');
    if (operation !== this._currentOperation) {
      throw new UndoError('QEV ERROR: Not ending the current operation');
    }
    if (operation._count > 0) {
      operation._count -= 1;
      return true;
    }
    if (operation.getCount() === 0) {
      const top = this._undoStack.getTopElement();
      if (!this._currentGroup && top && top.getCount() > 1) showAlert('OM.endOperation Unlikely state 1');
      this.takeAway(operation);
    }
    this._currentOperation = null;
    return false;
  }

  private takeAway(operation: Operation): void {
    const group = this._currentGroup ?? this._undoStack.pop();
    if (group?.getTopElement() === operation) group.pop();
  }

  /** Leaves, in one operation, the oldest state of each member of each object. */
  _collapse(): void {
    if (this._currentOperation) {
      throw new UndoError(`QEV ERROR: Can not collapse. Operation ${this._currentOperation.name} is open.`);
    }
    const group = this._currentGroup;
    if (!group) throw new UndoError('QEV ERROR: Can not collapse. Group is closed.');
    let name = '';
    let lastContext: Entry | null = null;
    const newestFirst: Entry[] = [];
    for (let operation = group.pop(); operation; operation = group.pop()) {
      name += `, ${operation.name}`;
      for (let entry = operation.pop(); entry; entry = operation.pop()) {
        if (entry.kind === 'CONTEXT') {
          if (entry === lastContext) continue;
          lastContext = entry;
        }
        newestFirst.push(entry);
      }
    }
    this._findAndCollapseSameMembers(newestFirst);
    if (newestFirst.length === 0) return;
    const collapsed = new Operation(name);
    for (const entry of newestFirst.reverse()) collapsed.push(entry);
    group.push(collapsed);
  }

  /** Takes out of the list (the newest first) every state whose member has an older state in it. */
  _findAndCollapseSameMembers(newestFirst: Entry[]): void {
    for (let oldest = newestFirst.length - 1; oldest > 0; oldest--) {
      const older = newestFirst[oldest];
      if (older.kind !== 'STATE') continue;
      for (let index = oldest - 1; index >= 0; index--) {
        const newer = newestFirst[index];
        if (newer.kind !== 'STATE' || newer.owner !== older.owner) continue;
        if (!older.memento.isSameMember(newer.memento)) continue;
        newestFirst.splice(index, 1);
        oldest -= 1;
      }
    }
  }

  /** Remembers the context in which the changes that follow are made, unless it is the one in force. */
  saveContext(context: Memento, contextController: ContextController): void {
    if (this._undoInProcess) {
      throw new UndoError('OM.saveContext. Called inside restoreState(). not right.');
    }
    if (!this._currentOperation) throw new UndoError('Context must be saved inside an operation. ');
    const inForce = this._getAvailableContext(this._undoStack);
    if (inForce && context.isSameMember(inForce.memento)) return;
    const entry: Entry = { memento: context, owner: contextController, kind: 'CONTEXT' };
    if (this._getAvailableContext(this._undoStack, true)) this._currentOperation.push(entry);
    else this._currentOperation.insert(entry, 0);
  }

  saveState(memento: Memento, iStateful: IStateful): void {
    if (memento == null) throw new UndoError('OM.saveState. Can not save state memento is NULL');
    if (this._undoInProcess) throw new UndoError('OM.saveState. Called inside restoreState(). not right.');
    memento._iStatefulName = iStateful.getClassName();
    this._redoStack = new NamedStack('RedoStack');
    if (!this._currentOperation) {
      throw new UndoError('QEV ERROR: Can not save state. No operation is open.');
    }
    this._currentOperation.push({ memento, owner: iStateful, kind: 'STATE' });
  }

  /** Takes back what was changed in the open group, silently and for good: nobody would close it after a redo. */
  cancelOperationGroup(): void {
    if (this._currentOperation) {
      throw new UndoError(' Outer operation is active. Can not cancel the group.');
    }
    const group = this._currentGroup;
    if (!group) throw new UndoError(' No group to cancel.');
    this._collapse();
    if (group.getCount() === 0) {
      this._undoStack.pop();
      this._currentGroup = null;
    } else {
      this.undo(true);
      this._redoStack = new NamedStack('RedoStack');
    }
    this._currentOperation = null;
  }

  _LOG(text: string): void {
    showAlert(
      `${text} undo: ${this._undoStack.getCount()} redo: ${this._redoStack.getCount()} ` +
        `operation: ${this._currentOperation?.name ?? 'none'}`,
    );
  }

  undo(silent?: boolean): boolean {
    return this.restoreTop(this._undoStack, 'undo', silent, (inverse) => {
      if (this._undoStack.getTopElement()?.getCount() === 0) {
        this._undoStack.pop();
        this._currentGroup = null;
        this.outlet?.persist(inverse);
      }
      this._redoStack.push(inverse);
    });
  }

  redo(): boolean {
    return this.restoreTop(this._redoStack, 'redo', false, (inverse) => {
      if (this._redoStack.getTopElement()?.getCount() === 0) this._redoStack.pop();
      if (this._currentGroup) this.redoIntoOpenGroup(this._currentGroup, inverse);
      else {
        this.outlet?.persist(inverse);
        if (inverse.isOpen) this._currentGroup = inverse;
        this._undoStack.push(inverse);
      }
    });
  }

  /** Restores what lies on top of a stack, and has the states that it replaced filed for the way back. */
  private restoreTop(
    stack: NamedStack<OperationGroup>,
    way: 'undo' | 'redo',
    silent: boolean | undefined,
    file: (inverse: OperationGroup) => void,
  ): boolean {
    if (this._undoInProcess) return false;
    if (this._currentOperation) {
      throw new UndoError(
        ` Outer operation is active. Can not ${way}. ${this._currentOperation.toString(true)}`,
      );
    }
    const giveUp = (text: string): false => {
      if (!silent) showAlert(text);
      return false;
    };
    this._undoInProcess = true;
    this._redoInProcess = way === 'redo';
    try {
      if (stack.getCount() === 0) return giveUp(`No operation to ${way} `);
      const inverse = this.doRestore(stack);
      if (!inverse.isOpen) this._currentGroup = null;
      if (inverse.getCount() === 0) {
        return giveUp(way === 'undo' ? 'No operations to undo ' : 'No operation to redo ');
      }
      file(inverse);
      return true;
    } finally {
      this._undoInProcess = false;
      this._redoInProcess = false;
    }
  }

  private redoIntoOpenGroup(group: OperationGroup, inverse: OperationGroup): void {
    for (let operation = inverse.pop(); operation; operation = inverse.pop()) {
      if (operation.getCount() > 0) group.push(operation);
    }
    const top = this._undoStack.getTopElement();
    if (top && top !== group && group.getCount() > 0) this._undoStack.push(group);
  }

  /**
   * Restores the top group of a stack (inside the open group: its newest operation) and gives the group of the states
   * that it replaced. The restored group stays on the stack, emptied.
   */
  doRestore(stack: NamedStack<OperationGroup>): OperationGroup {
    const inverse = new OperationGroup();
    const replaced = new Operation();
    for (let group = stack.getTopElement(); group; group = stack.getTopElement()) {
      if (group.getCount() === 0) {
        stack.pop();
        continue;
      }
      inverse.name = group.name;
      inverse.isOpen = group.isOpen;
      for (let operation = group.getTopElement(); operation; operation = group.getTopElement()) {
        replaced.name = operation.name;
        if (operation.getCount() === 0) {
          group.pop();
          continue;
        }
        const shown = this.restoreOperation(stack, operation, replaced);
        group.pop();
        if (shown) (shown.owner as ContextController).render(shown.memento);
        if (group === this._currentGroup) break;
      }
      break;
    }
    if (replaced.getCount() > 0) inverse.push(replaced);
    return inverse;
  }

  /** Restores the entries of an operation, the newest first, and gives the context that was shown for it. */
  private restoreOperation(
    stack: NamedStack<OperationGroup>,
    operation: Operation,
    replaced: Operation,
  ): Entry | null {
    const show = () => {
      const context = this._getAvailableContext(stack);
      if (context) {
        replaced.push(context);
        renderContext(context);
      }
      return context;
    };
    let shown = show();
    for (let entry = operation.getTopElement(); entry; entry = operation.getTopElement()) {
      if (entry.kind === 'STATE') {
        if (!shown && entry.owner.hasContext?.()) shown = show();
        replaced.push({ memento: restore(entry.memento, entry.owner), owner: entry.owner, kind: 'STATE' });
      }
      operation.pop();
    }
    return shown;
  }

  /**
   * The newest context on the stack. The strict search ends at the first state of an object that needs no context; the
   * lenient one passes over all states.
   */
  _getAvailableContext(
    stack: NamedStack<OperationGroup>,
    skipDataChangesWithNoContexts = false,
  ): Entry | null {
    for (const group of stack.stack.toReversed()) {
      for (const operation of group.stack.toReversed()) {
        for (const entry of operation.stack.toReversed()) {
          if (entry.kind === 'CONTEXT') return entry;
          if (!skipDataChangesWithNoContexts && !entry.owner.hasContext?.()) return null;
        }
      }
    }
    return null;
  }

  DUMP(): void {}

  getCurrentGroup(): OperationGroup | null {
    return this._currentGroup;
  }

  getCurrentOperation(): Operation | null {
    return this._currentOperation;
  }

  canUndo(): boolean {
    return this.getUndoName() !== null;
  }

  canRedo(): boolean {
    return !this._currentOperation && this._redoStack.getCount() > 0;
  }

  getUndoName(): string | null {
    if (this._currentOperation) return null;
    const inOpenGroup = this._currentGroup?.stack.findLast((operation) => operation.getCount() > 0);
    if (inOpenGroup) return inOpenGroup.name;
    return this._undoStack.stack.findLast((group) => group.getCount() > 0)?.name ?? null;
  }

  getRedoName(): string | null {
    return this.canRedo() ? (this._redoStack.getTopElement()?.name ?? null) : null;
  }

  _saveStateInOp(operationName: string, memento: Memento, iStateful: IStateful): void {
    const operation = this.beginOperation(operationName);
    this.saveState(memento, iStateful);
    this.endOperation(operation);
  }
}

function renderContext(context: Entry): void {
  const controller = context.owner as ContextController;
  try {
    controller.render(context.memento);
  } catch (failure: any) {
    throw new UndoError(`${controller}.render has ERROR : ${failure?.description ?? failure}`);
  }
}

function restore(memento: Memento, owner: IStateful): Memento {
  const className = owner.getClassName();
  if (typeof owner.restoreState !== 'function') {
    throw new UndoError(`${className} does not have restoreState method implemented.`);
  }
  if (className !== memento._iStatefulName) {
    throw new UndoError(
      `getClassName:${className} doesn't match with memento._iStatefulName :${memento._iStatefulName}`,
    );
  }
  const inverse = owner.restoreState(memento);
  if (inverse == null) throw new UndoError(`${className}.restoreState did not return the memento.`);
  inverse._iStatefulName = className;
  return inverse;
}

export const OperationManager = new UndoManager();
