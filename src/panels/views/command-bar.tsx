import type { CommandBarName, CommandSet, PanelPage, SurfacePanel } from '../state/types.ts';

const SLOTS = ['left', 'center', 'right'] as const;

interface CommandBarProps {
  commands?: CommandSet;
  /** The page that the bar belongs to; a class of each button's block. */
  wfsId?: string;
  hide?: boolean;
}

/**
 * Up to three buttons, without anything that a tap would do: the panel's owner finds each button by its id, and attaches
 * that. A button keeps its element, whatever else changes in the panel.
 */
export function CommandBar({ commands = {}, wfsId = '', hide }: CommandBarProps) {
  return SLOTS.map((slot) => {
    const command = commands[slot];
    if (!command?.id) return null;
    const { id, name, icon } = command;
    const picture = icon && <i class={`fa fa-${icon}`} aria-hidden="true" />;
    return (
      <div key={id} class={join(`block-${slot}`, wfsId, hide && 'hide')}>
        <button type="button" id={id} class={`command-item ${id}`}>
          {slot !== 'right' && picture}
          {name}
          {slot === 'right' && picture}
        </button>
      </div>
    );
  });
}

/** The classes that hold, in one text. */
export const join = (...classes: unknown[]): string => classes.filter(Boolean).join(' ');

export const hasEntry = (commands: CommandSet | undefined): commands is CommandSet =>
  SLOTS.some((slot) => commands?.[slot]);

/** The pages that have such a bar. */
export function pagesWith(
  panel: SurfacePanel,
  bar: CommandBarName,
): (PanelPage & { commands: CommandSet })[] {
  return (panel.pages ?? []).flatMap((page) => {
    const commands = page[bar];
    return hasEntry(commands) ? [{ ...page, commands }] : [];
  });
}
