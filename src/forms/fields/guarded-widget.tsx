import { Component, h } from 'preact';
import { error } from '../../foundation/util/log.ts';
import { frameClasses } from './frame.tsx';
import { widgets } from './registry.ts';
import type { FieldProps } from './types.ts';

/** Draws a field. One that can't be drawn says so in its place; its value stays, and so does the rest of the form. */
export class GuardedWidget extends Component<FieldProps, { failed?: unknown }> {
  override componentDidCatch(failure: unknown): void {
    error(failure);
    this.setState({ failed: this.props });
  }

  render() {
    const field = this.props as FieldProps;
    if (this.state.failed !== field) return h(widgets[field.componentName], field);
    return (
      <div class={frameClasses(field)}>
        <p class="help-text">{`“${field.label || field.name}” can't be shown. Something is wrong with the form.`}</p>
      </div>
    );
  }
}
