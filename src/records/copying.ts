/** How a record or a set is copied, which may hold others and be held by them. */
interface CopySteps<Item> {
  begin: () => Item;
  /** Gives the copy what it holds itself. */
  fill: (copy: Item) => void;
  /** Follows the links to others, once all that is being copied is filled: long chains of them don't nest. */
  link?: (copy: Item) => void;
}

/** The copy under way: what it has copied so far, and the links that it still has to follow. */
interface Copying {
  copies: Map<object, object>;
  links: (() => void)[];
}

let copying: Copying | undefined;

/** Copies within the copy under way, or as a copy of its own. However many links lead there, it is copied once. */
export function copyOnce<Item extends object>(source: Item, steps: CopySteps<Item>): Item {
  if (copying) return copyWithin(copying, source, steps);
  copying = { copies: new Map(), links: [] };
  try {
    const copy = copyWithin(copying, source, steps);
    // The list grows meanwhile.
    for (const followLink of copying.links) followLink();
    return copy;
  } finally {
    copying = undefined;
  }
}

function copyWithin<Item extends object>(
  { copies, links }: Copying,
  source: Item,
  { begin, fill, link }: CopySteps<Item>,
): Item {
  const known = copies.get(source);
  if (known) return known as Item;
  const copy = begin();
  copies.set(source, copy);
  fill(copy);
  if (link) links.push(() => link(copy));
  return copy;
}
