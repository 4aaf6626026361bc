import type { ContextController, IStateful, Memento } from './mementos.ts';

/** A named stack: the oldest member at index 0, the newest on top. */
export class NamedStack<Member = any> {
  name: string;
  stack: Member[] = [];
  isOpen = false;

  constructor(name?: string) {
    this.name = name || 'No_name';
  }

  getName(): string {
    return this.name;
  }

  getByIndex(index: number): Member | null {
    return this.stack[index] ?? null;
  }

  removeByIndex(index: number): void {
    if (index >= 0 && index < this.stack.length) this.stack.splice(index, 1);
  }

  insert(member: Member, index = 0): void {
    if (member == null || index < 0) return;
    this.stack.splice(Math.min(index, this.stack.length), 0, member);
  }

  push(member: Member): void {
    this.stack.push(member);
  }

  pop(): Member | null {
    return this.stack.pop() ?? null;
  }

  getTopElement(): Member | null {
    return this.stack[this.stack.length - 1] ?? null;
  }

  getCount(): number {
    return this.stack.length;
  }

  toString(detailed?: boolean, indent = ''): string {
    const head = `${indent}NamedStack :${this.name}:${this.stack.length}`;
    if (!detailed) return head;
    return [head, ...this.stack.map((member) => `${indent}  ${String(member)}`)].join('\n');
  }
}

/** A saved state, or the context in which the changes after it are made. */
export type Entry =
  | { memento: Memento; owner: IStateful; kind: 'STATE' }
  | { memento: Memento; owner: ContextController; kind: 'CONTEXT' };

/** One user action. */
export class Operation extends NamedStack<Entry> {
  /** How many times the operation was begun again while it was open. */
  _count = 0;
}

/** What the user undoes in one step, and what goes to the data service in one transaction. */
export class OperationGroup extends NamedStack<Operation> {
  _count = 0;

  override toString(detailed?: boolean, indent = ''): string {
    return `${indent}Group :${super.toString(detailed, indent).trimStart()}`;
  }
}
