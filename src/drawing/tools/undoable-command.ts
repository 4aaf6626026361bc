import type { IStateful, Memento } from '../../foundation/undo/mementos.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import type { Operation } from '../../foundation/undo/operations.ts';
import { BaseCommand } from './base-command.ts';

/** A tool whose steps can be undone. Before each one it saves its state. */
export abstract class UndoableCommand<State extends Memento = any> extends BaseCommand implements IStateful {
  /** An undo or redo is under way, and nothing of it is saved again. */
  protected isRestoring = false;

  abstract getMemento(): State;
  protected abstract setMemento(memento: State): void;

  getClassName(): string {
    return this._name!;
  }

  persistStateChange(): void {}

  setCheckPoint(): void {}

  restoreState(memento: State): State {
    const inverse = this.getMemento();
    this.isRestoring = true;
    try {
      this.setMemento(memento);
    } finally {
      this.isRestoring = false;
    }
    return inverse;
  }

  /** Saves the tool's state into the operation, or into one of its own, which stays open when `ends` is false. */
  saveState(operation?: Operation | null, ends = true, state: State = this.getMemento()): Operation {
    const own = operation ?? OperationManager.beginOperation(this._name);
    OperationManager.saveState(state, this);
    if (ends) OperationManager.endOperation(own);
    return own;
  }

  /** Whoever saves something meanwhile closes the group that is open, also that of a tool at work. */
  protected needGroup(): void {
    if (!OperationManager.getCurrentGroup()) OperationManager.beginOperationGroup(this._name);
  }

  /** Ends the step that is still open, so that it can be undone. */
  settle(): void {
    const operation = OperationManager.getCurrentOperation();
    if (operation) while (OperationManager.endOperation(operation));
  }

  /** Takes back everything since the group began. */
  protected cancelGroup(): void {
    this.settle();
    if (OperationManager.getCurrentGroup()) OperationManager.cancelOperationGroup();
  }
}
