import { Component, type ComponentType, h } from 'preact';
import './drawing.ts';
import { StoreManager } from './store-manager.ts';
import type { StorePath } from './store-path.ts';

type Fields = Record<string, any>;

const noFields: Fields = {};

/** An unchanged branch is the same object, so that most views cost one comparison per action. */
export function isShallowEqual(one: Fields, other: Fields): boolean {
  if (one === other) return true;
  const names = Object.keys(one);
  return (
    names.length === Object.keys(other).length &&
    names.every((name) => Object.hasOwn(other, name) && Object.is(one[name], other[name]))
  );
}

/**
 * Binds a view to the central store. The view gets the properties its parent gives, over them the fields of the
 * branch, and over those the operations. It redraws, within the dispatch, when one of the branch's fields is replaced,
 * and when its parent gives it other properties.
 *
 * @param branch dotted path of the branch, or a function that picks the fields out of the whole state. A branch that
 *   is missing gives no fields.
 * @param operations makes the functions that the view calls, once for each place where the view stands.
 */
export function connected<Own extends object = Fields>(
  View: ComponentType<any>,
  branch: StorePath | ((state: any, own: Own) => object | null | undefined),
  operations: (dispatch: (action: any) => any, own: () => Own) => object = () => ({}),
): ComponentType<Own> {
  const pick =
    typeof branch === 'string'
      ? StoreManager.reader(branch)
      : (own: Own) => branch(StoreManager.getStore().getState(), own);
  const readFields = (own: Own): Fields => pick(own) ?? noFields;

  return class Connected extends Component<Own> {
    static override displayName = `Connected(${View.displayName ?? View.name})`;
    drawnFields: Fields = {};
    operations = operations(StoreManager.getStore().dispatch, () => this.props as Own);
    /**
     * Watches from before the first drawing, so that a parent hears of a change before its children and can take
     * those away whose state is gone.
     */
    endWatching: (() => void) | undefined = StoreManager.getStore().subscribe(() => {
      if (this.endWatching && !isShallowEqual(this.drawnFields, readFields(this.props as Own)))
        this.forceUpdate();
    });

    override shouldComponentUpdate(nextProps: Own): boolean {
      return !isShallowEqual(this.props, nextProps);
    }

    override componentWillUnmount(): void {
      this.endWatching?.();
      this.endWatching = undefined;
    }

    render() {
      this.drawnFields = readFields(this.props as Own);
      return h(View, { ...this.props, ...this.drawnFields, ...this.operations });
    }
  };
}
