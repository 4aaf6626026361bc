import './menu.css';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { GetProperty } from '../../foundation/util/aliases.ts';
import { join } from '../views/command-bar.tsx';
import type { Menu, MenuPath } from './actions.ts';
import type { CommandMenuState } from './reducer.ts';

/** What is started: the chosen entry's key, and what it is started for. */
export interface ChosenItem extends Pick<CommandMenuState, 'recordSet' | 'atKeyField'> {
  /** The panel that holds the menu. */
  id?: string;
  value: string;
  ConnectionId?: string;
}

interface CommandMenuProps extends CommandMenuState {
  ConnectionId?: string;
  selectCommandMenuItem(params: { selected: string }): void;
  setPath(path: MenuPath): void;
  runCommandMenuItem(item: ChosenItem): void;
}

/** Milliseconds for which a tapped entry shows that it was. */
const TAP = 200;

/** The way to the list that shows. Each step leads back to its own list. */
function Crumbs({ path, setPath }: { path: MenuPath; setPath(path: MenuPath): void }) {
  const bar = useRef<HTMLElement>(null);
  // The newest is the one to see.
  useLayoutEffect(() => {
    if (path.length > 0) bar.current!.scrollLeft = bar.current!.scrollWidth;
  }, [path]);
  return (
    <nav class="breadcrumbs" ref={bar} aria-label="Place in the menu">
      {['Menu', ...path].map((label, depth) => {
        const isCurrent = depth === path.length;
        return (
          <button
            // A label may occur at several depths.
            key={depth}
            type="button"
            class={isCurrent ? 'current' : undefined}
            aria-current={isCurrent ? 'location' : undefined}
            onClick={() => !isCurrent && setPath(path.slice(0, depth))}
          >
            {label}
          </button>
        );
      })}
    </nav>
  );
}

/** The entry that was tapped last, for as long as that shows; then it is chosen, if the same list is still there. */
function useTap({ menu, path, selectCommandMenuItem }: CommandMenuProps) {
  const [tapped, setTapped] = useState<string>();
  const shown = useRef<[Menu?, MenuPath?]>([]);
  shown.current = [menu, path];
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const entries = useRef<HTMLDivElement>(null);
  useEffect(() => () => clearTimeout(timer.current), []);
  // The entry that had the keyboard is gone with its list.
  useLayoutEffect(() => {
    if (timer.current === undefined || document.activeElement !== document.body) return;
    entries.current?.querySelector('button')?.focus({ preventScroll: true });
  }, [path]);

  const tap = (selected: string) => {
    if (tapped !== undefined) return;
    setTapped(selected);
    timer.current = setTimeout(() => {
      setTapped(undefined);
      const isSame = shown.current[0] === menu && shown.current[1] === path;
      if (isSame) selectCommandMenuItem({ selected });
    }, TAP);
  };
  return { tapped, tap, entries };
}

/** One list of the menu of what can be started, with the way to it. Without a menu it draws nothing. */
export function CommandMenu(props: CommandMenuProps) {
  const { menu, path = [], selectionKey, id, containerId, recordSet, atKeyField, ConnectionId } = props;
  const { tapped, tap, entries } = useTap(props);
  const list: Menu = GetProperty(menu, path) ?? {};
  const chosen = selectionKey === undefined ? null : GetProperty(list, [selectionKey]);

  useLayoutEffect(() => {
    if (typeof chosen !== 'string') return;
    // What is started opens panels, which can't be done while this one is drawn.
    queueMicrotask(() =>
      props.runCommandMenuItem({ id: containerId, recordSet, value: chosen, atKeyField, ConnectionId }),
    );
  }, [selectionKey, chosen]);

  if (!menu || Object.keys(menu).length === 0) return null;
  return [
    <Crumbs key="crumbs" path={path} setPath={props.setPath} />,
    <div key="list" ref={entries} id={id} class="command-menu">
      {Object.entries(typeof list === 'object' ? list : {}).map(([label, value]) => (
        <button
          key={label}
          type="button"
          class={join(
            'card',
            typeof value === 'string' && 'bg-anchor',
            tapped === label && 'js-animate_click',
          )}
          // There is nothing behind it.
          disabled={value === ''}
          onClick={() => tap(label)}
        >
          {label}
          <i class="fa fa-chevron-right" aria-hidden="true" />
        </button>
      ))}
    </div>,
  ];
}
