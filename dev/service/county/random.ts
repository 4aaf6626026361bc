/** Numbers that look random and are the same in every run. */
export type Random = {
  (): number;
  /** Between two values. */
  between(low: number, high: number): number;
  /** One entry of the list. */
  pick<Entry>(list: readonly Entry[]): Entry;
};

export function randomFrom(seed: number): Random {
  let state = seed | 0;
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let t = Math.imul(state ^ (state >>> 15), 1 | state);
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
    return ((t ^ (t >>> 14)) >>> 0) / 4294967296;
  };
  return Object.assign(next, {
    between: (low: number, high: number) => low + next() * (high - low),
    pick: <Entry>(list: readonly Entry[]) => list[Math.floor(next() * list.length)],
  });
}
