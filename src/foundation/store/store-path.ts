import type { StoreState } from '../../start/store-tree.ts';
import type { Configured } from '../names/known-names.ts';

type NamesIn<State> = keyof NonNullable<State> & string;

/** The names in a state, and the names in each of its members behind a dot. */
type TwoSteps<State> = {
  [Name in NamesIn<State>]: Name | `${Name}.${NamesIn<NonNullable<State>[Name]>}`;
}[NamesIn<State>];

type Branches = StoreState['QEL'];

/** Where the store keeps something: a branch, as "QEL.OVV.DetailPanel", or one of its fields. */
export type StorePath =
  | 'QEL'
  | {
      [Part in NamesIn<Branches>]: `QEL.${Part}` | `QEL.${Part}.${TwoSteps<Branches[Part]>}`;
    }[NamesIn<Branches>];

type At<State, Path extends string> = Path extends `${infer Step}.${infer Rest}`
  ? At<NonNullable<State>[Step & keyof NonNullable<State>], Rest>
  : NonNullable<State>[Path & keyof NonNullable<State>];

/** What `get` finds there; nobody knows it of a path that comes from configuration. */
export type StoreValue<Path extends string> = string extends Path
  ? any
  : NonNullable<At<StoreState, Path>> | null;

/** Refuses a path that leads nowhere; a text from configuration may be any. */
export type KnownPath<Path extends string> = Path extends StorePath ? unknown : Configured<Path>;
