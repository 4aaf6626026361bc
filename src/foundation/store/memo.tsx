import { Component, type ComponentType, h } from 'preact';
import { isShallowEqual } from './connected.tsx';

/** A view that is drawn again only when one of its properties is another. For the rows of long lists. */
export function memo<Properties extends object>(View: ComponentType<Properties>): ComponentType<Properties> {
  return class Memo extends Component<Properties> {
    static override displayName = `Memo(${View.displayName ?? View.name})`;

    override shouldComponentUpdate(nextProps: Properties): boolean {
      return !isShallowEqual(this.props, nextProps);
    }

    render() {
      return h(View, this.props as Properties);
    }
  };
}
