/**
 * The binding file of a card: which template draws it, which fields are calculated, and what its buttons do. It comes
 * as XML and is read in its JSON form, where one entry is an object and several are a list.
 */
import { listOf } from '../../foundation/connection/types.ts';
import { getClassFromString } from '../../foundation/names/names.ts';
import type { Resource } from '../../resources/resource.ts';

export type OneOrMore<Entry> = Entry | Entry[];

interface BindingParameter {
  Name?: string;
  /** The value as it stands. */
  Value?: any;
  /** An expression over the record, worked out when the command runs. */
  Script?: string;
}

/** A command of a card: a click on the element that it names runs it. */
export interface CommandEntry {
  ID?: string;
  /** Published name of the command's class. */
  Class?: string;
  Label?: string;
  /** Name of an icon of the icon font, such as "fa-map". */
  Icon?: string;
  /** Id of the element in the template; the entry's `ID` when it names none. */
  SurfaceID?: string;
  Parameter?: OneOrMore<BindingParameter>;
  [member: string]: any;
}

export interface FieldNode {
  SurfaceID?: string;
  /** The `SurfaceID` worked out for the record. */
  evaledSurfaceID?: string | null;
  Command?: OneOrMore<CommandEntry>;
}

export interface CalculatedFieldEntry {
  Name: string;
  /** An expression or a body that reads `record.val('NAME')`, or the file that holds it. */
  Script?: string | { Location?: string; value?: string };
  Parameter?: OneOrMore<BindingParameter>;
  /** Path of links to the records that get the field; else the card's own. */
  Record?: string;
  AutoUpdate?: string;
}

/** How the records of a linked widget hang together with those of the widget around it. */
interface LinkedResource {
  /** Name of the linked resource, whose edits the widget follows. */
  Name?: string;
  LinkType?: string;
  FromLink?: string;
  FromKey?: string;
  ToKey?: string;
}

export interface WidgetBinding {
  /** Published name of the widget's class. */
  Class?: string;
  /** Path of the file that it was read from. */
  file?: string;
  /** It serves every layer that has no card of its own. */
  isForAllLayers?: boolean;
  /** Path of the template on the data service. */
  Template?: string;
  SurfaceID?: string;
  /** Commands that fetch the rest of a record of which only its key is known. */
  onLoad?: { Command?: OneOrMore<CommandEntry> };
  Field?: OneOrMore<FieldNode>;
  /** Widgets for linked records, each drawn into the element that its `SurfaceID` names. */
  Link?: OneOrMore<WidgetBinding>;
  CalculatedField?: OneOrMore<CalculatedFieldEntry>;
  Resource?: LinkedResource;
  /** Name of the link under which a linked widget finds its records. */
  Record?: string;
  Command?: OneOrMore<CommandEntry>;
  /** What every card of the surface offers. */
  DefaultCommands?: CommandEntry[];
  [member: string]: any;
}

/** The commands of the surface and those of the card itself, which stand in place of one with the same id. */
export function commandsOf(node: { Command?: OneOrMore<CommandEntry>; DefaultCommands?: CommandEntry[] }) {
  const entries = new Map<unknown, CommandEntry>();
  for (const entry of [...(node.DefaultCommands ?? []), ...listOf(node.Command)]) {
    entries.set(entry.ID ?? entry, entry);
  }
  return [...entries.values()];
}

/** The parameter bag of a configured command; an expression is kept as such until the command runs. */
export function parameterBag(
  parameters: OneOrMore<BindingParameter> | undefined,
  read: (value: unknown) => unknown = (value) => value,
): Record<string, any> {
  const bag: Record<string, any> = {};
  for (const { Name, Value, Script } of listOf(parameters)) {
    if (!Name || Name === '__proto__') continue;
    if (Script !== undefined) bag[Name] = { script: Script };
    else if (Value !== undefined) bag[Name] = read(Value);
  }
  return bag;
}

/** What the buttons of a card can do before they are tapped, so that what a tap opens is on the device by then. */
export function preparationsOf(binding: WidgetBinding, resource: Resource): (() => void)[] {
  return commandsOf(binding).flatMap(({ Class, Parameter }) => {
    const Command = getClassFromString(String(Class ?? ''));
    return Command?.prepare ? [() => Command.prepare(resource, parameterBag(Parameter))] : [];
  });
}
