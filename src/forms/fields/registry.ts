import type { ComponentType } from 'preact';
import type { FieldProps, Widget } from './types.ts';

/** The widgets by type in lower case. */
export const widgets: Record<string, Widget> = Object.create(null);

/** Properties that lie under those of a group's fields of that type. */
export const defaultWidgetConfig: Readonly<Record<string, Readonly<Record<string, unknown>>>> = {
  radiobuttons: { addButtonIndex: true },
};

/** The widget is drawn again only when one of its properties is another. */
export function registerWidget(types: string | readonly string[], widget: ComponentType<FieldProps>): void {
  for (const type of [types].flat()) widgets[type] = widget;
}
