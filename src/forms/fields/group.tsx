/*
 * Draws a group: a title with a link to add, then one block per section, whose fields are drawn
 * through drawField. The sections live in the form's substore; the component reads them there and
 * changes them only through addSection and removeSection. A section is known by its id, which
 * stays, while its index gives its fields their names and moves when an earlier section goes. Much
 * of the code keeps earlier properties and nodes, so that typing in one section costs little in
 * the others. At its end the module enters the group in the table of widgets.
 */
import { useState } from 'preact/hooks';
import { listOf } from '../../foundation/connection/types.ts';
import { error } from '../../foundation/util/log.ts';
import { showConfirm } from '../../platform/widgets/alert.ts';
import type { LoadSections, WidgetProps } from '../definition/types.ts';
import { listensOnlyWithin } from '../listeners/run-listeners.ts';
import {
  type FieldValues,
  fullName,
  isSectionList,
  SECTION_ID,
  type Section,
  type SectionList,
  type Substore,
} from '../state/types.ts';
import type { GroupOperations } from './compile.ts';
import { drawField } from './draw-field.ts';
import { announceEntry } from './frame.tsx';
import { KeptNodes } from './kept-nodes.ts';
import { defaultWidgetConfig, widgets } from './registry.ts';
import { isNotDrawn } from './text-fields.tsx';
import type { FieldProps } from './types.ts';

type GroupProps = FieldProps & GroupOperations;

/** What the definition says of a field in one section, ready for that section's place. */
interface PlacedChild {
  /**
   * The place that the properties were made for. Their id, key and name contain it, so another
   * index needs new ones.
   */
  index: number;
  props: WidgetProps;
}

/** By section, so that a field keeps its properties from one drawing to the next. */
const placedChildren = new WeakMap<WidgetProps, Map<number, PlacedChild>>();

/**
 * Anything but a string gives the fallback. An empty string is kept, so an empty button label
 * stays empty.
 */
const text = (value: unknown, otherwise = '') => (typeof value === 'string' ? value : otherwise);

/** Radio buttons of different sections must not exclude each other. */
function withButtonIndex(buttons: any, index: number): any {
  // The definition's buttons are shared by the sections, so they are copied and not changed. A
  // ButtonGroup "G" becomes "G_1" in the section with index 1.
  const numbered = listOf<any>(buttons?.Button).map((button) =>
    button.ButtonGroup ? { ...button, ButtonGroup: `${button.ButtonGroup}_${index}` } : button,
  );
  return { ...buttons, Button: numbered };
}

/**
 * For the child NAME of PEOPLE at index 1 the name is "PEOPLE[1].NAME". While the index stays, the
 * very same object is returned; drawField needs that, as it finds its last drawing by this object.
 */
function placeChild(group: string, child: WidgetProps, section: number, index: number): WidgetProps {
  const places = placedChildren.get(child) ?? new Map<number, PlacedChild>();
  placedChildren.set(child, places);
  const known = places.get(section);
  if (known?.index === index) return known.props;
  const name = fullName(group, index, child.name);
  // The order counts: the child's own settings override the defaults of its type, and the names of
  // the place override both.
  const props: WidgetProps = {
    ...defaultWidgetConfig[text(child.type).toLowerCase()],
    ...child,
    id: name,
    key: name,
    name,
  };
  if (props.addButtonIndex === true) props.buttons = withButtonIndex(props.buttons, index);
  places.set(section, { index, props });
  return props;
}

/**
 * Zero and false count as entries, and so does an initial value that was filled in. Only the
 * children that are passed in are looked at.
 */
function hasEntries(section: Section, children: readonly WidgetProps[]): boolean {
  return children.some(({ name }) => !['', null, undefined].includes(section[name]?.value));
}

/** "Remove" says which one it means. */
const inSentence = (title: string) => title.charAt(0).toLowerCase() + title.slice(1);

interface IconLinkProps {
  icon: string;
  label: string;
  description?: string;
  onPress(link: HTMLElement): void;
}

function IconLink({ icon, label, description, onPress }: IconLinkProps) {
  const press = (event: Event) => {
    // Without this the browser would follow the "#" and could scroll the page to its top.
    event.preventDefault();
    onPress(event.currentTarget as HTMLElement);
  };
  return (
    // biome-ignore lint/a11y/useValidAnchor: style sheets and scripts of the forms know a link here
    <a href="#" aria-label={description} onClick={press}>
      <i class={`command-icon fa ${icon} fa-lg`}>{label}</i>
    </a>
  );
}

/**
 * Keys of the groups already reported, so that the error is logged once and not at every drawing.
 */
const nestedGroups = new Set<string>();

/** Fields of a section that can be seen. System fields only hold their values. */
function drawnChildren({ childfield = [] }: WidgetProps): WidgetProps[] {
  return childfield.filter((child) => {
    // A key that ends in "[]" belongs to a group. A child that isn't drawn by itself stays in if
    // it has listeners, since they may decide otherwise.
    if (!child.key.endsWith('[]')) return child.listeners || !isNotDrawn(child as FieldProps);
    if (!nestedGroups.has(child.key)) {
      nestedGroups.add(child.key);
      error(`InputValidator Error: The group "${child.name}" stands in another one and isn't drawn`);
    }
    return false;
  });
}

/** Says that what was entered before is missing, and asks for it: the user might enter it twice. */
function MissingSections({ load, take }: { load: LoadSections; take(sections: FieldValues[]): void }) {
  const [state, setState] = useState<'missing' | 'asking' | 'there'>('missing');
  if (state === 'there') return null;
  const ask = () => {
    setState('asking');
    // The callback gets no sections when loading failed, and the button can then be pressed again.
    // After a success the whole notice goes, so the sections are taken only once.
    load((sections) => {
      setState(sections ? 'there' : 'missing');
      if (sections) take(sections);
    });
  };
  return (
    <p class="help-text list-failure" role="status">
      {state === 'asking' ? 'Loading…' : 'What was entered here before could not be loaded.'}
      <button type="button" class="button" disabled={state === 'asking'} onClick={ask}>
        Try again
      </button>
    </p>
  );
}

/** A list of like sections, each with the same fields. */
function Group(field: GroupProps) {
  const { form: shell, fieldKey, addSection, removeSection } = field;
  const { form } = shell;
  const data = form.substore as Substore;
  // Cuts off the "[]": "PEOPLE[]" gives "PEOPLE", the name that the sections are stored under.
  const group = fieldKey.slice(0, -2);
  const sections: SectionList = isSectionList(data[group]) ? data[group] : [];
  const children = drawnChildren(field);
  // Two stores, because both go by the section's id but compare different things. This one holds
  // finished sections by their widgets; the other spares even the drawing of the widgets.
  const [kept] = useState(() => new KeptNodes());
  const [unchanged] = useState(() => new KeptNodes());

  const drawChild = (child: WidgetProps, section: Section, index: number) => {
    const id = section[SECTION_ID];
    const placed = placeChild(group, child, id, index);
    // An error is stored under the field's full name beside the group, while its value lies inside
    // the section.
    const error = (data[placed.key] as { error?: string } | undefined)?.error;
    const address = { group, section: id, child: child.name };
    return drawField(placed, { address, entry: section[child.name], error, index }, shell, data);
  };

  const add = (link: HTMLElement) => {
    const values: Record<string, unknown> = {};
    // Goes through the whole childfield and not just the drawn children, so fields that can't be
    // seen get their initial values too.
    for (const { name, initial } of field.childfield ?? []) {
      if (initial !== undefined && initial !== '') values[name] = initial;
    }
    const list = link.closest('.card-section');
    addSection(values);
    announceEntry(link);
    // This needs the new section to be in the document as soon as addSection returns. It is the
    // last one directly below the group's own element, which was looked up from the link.
    const added = list?.querySelector(':scope > section:last-of-type');
    added?.querySelector<HTMLElement>('input, select, textarea, button')?.focus({ preventScroll: true });
    added?.scrollIntoView({ block: 'nearest' });
  };

  const titleOf = (index: number) => `${text(field.grouplabel)} ${index + 1}`;

  const remove = async (link: HTMLElement, section: Section, index: number) => {
    if (hasEntries(section, children)) {
      const question = `Remove ${inSentence(titleOf(index).trim())}?`;
      const pressed = await showConfirm('What was entered there will be gone.', {
        title: question,
        buttons: ['Remove', 'Keep'],
      });
      // Buttons are counted from one, so 1 is "Remove"; any other answer keeps the section.
      if (pressed !== 1) return;
    }
    // Must come before the removal: the link goes with its section, and an event from a detached
    // element wouldn't reach the panel.
    announceEntry(link);
    removeSection(index);
  };

  /** While the user types in one section, the others are left alone, unless a field looks at more than its own. */
  const isClosed = listensOnlyWithin(field);
  const placeSection = (section: Section, index: number) => {
    if (!isClosed) return drawSection(section, index);
    const errors = children.map(({ name }) => data[fullName(group, index, name)]);
    // Together with the errors, this has to name whatever drawSection depends on. If something is
    // left out, a change to it leaves the old drawing in place.
    const parts = [
      section,
      index,
      field.grouplabel,
      field.removebuttonlabel,
      form.warnings,
      shell.state.autoFillValues,
    ];
    return unchanged.keep(section[SECTION_ID], [...parts, ...errors], () => drawSection(section, index));
  };

  const drawSection = (section: Section, index: number) => {
    const widgets = children.map((child) => drawChild(child, section, index));
    const removeLabel = text(field.removebuttonlabel, 'Remove');
    const title = titleOf(index);
    // drawField returns the same widget for an unchanged field, so a section with equal widgets,
    // title and label keeps its node. The key is the id and not the index, which lets the elements
    // move along when an earlier section is removed.
    return kept.keep(section[SECTION_ID], [title, removeLabel, ...widgets], () => (
      <section key={section[SECTION_ID]} class="card-section">
        <div class="title-block border-bottom">
          <div class="block-left">
            <h6>{title}</h6>
          </div>
          <div class="block-right">
            <IconLink
              icon="fa-times"
              label={removeLabel}
              description={`${removeLabel} ${inSentence(title.trim())}`}
              onPress={(link) => remove(link, section, index)}
            />
          </div>
        </div>
        {widgets.map((widget, position) => (
          <div key={children[position].name}>{widget}</div>
        ))}
      </section>
    ));
  };

  return (
    <section class="card-section">
      <div class="title-block">
        <div class="block-left">
          <h4>{text(field.label)}</h4>
        </div>
        <div class="block-right">
          <IconLink icon="fa-plus" label={text(field.addbuttonlabel, 'Add')} onPress={add} />
        </div>
      </div>
      {field.loadSections && (
        <MissingSections
          load={field.loadSections}
          take={(found) => {
            // Each one is appended, so loaded sections stand behind those that the user has added
            // in the meantime.
            for (const section of found) addSection(section);
          }}
        />
      )}
      {sections.map(placeSection)}
    </section>
  );
}

// Its fields may listen to any other, so it is drawn each time; they aren't.
widgets.group = Group as (typeof widgets)[string];
