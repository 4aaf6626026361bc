import type { VNode } from 'preact';

/** Gives a part of a view again as it was, as long as what stands in it is the same: it is then left alone. */
export class KeptNodes<Node = VNode | null> {
  private readonly nodes = new Map<unknown, { parts: readonly unknown[]; node: Node }>();

  keep(key: unknown, parts: readonly unknown[], make: () => Node): Node {
    const last = this.nodes.get(key);
    if (last?.parts.length === parts.length && last.parts.every((part, index) => part === parts[index])) {
      return last.node;
    }
    const node = make();
    this.nodes.set(key, { parts, node });
    return node;
  }
}
