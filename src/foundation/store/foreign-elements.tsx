import { Component, createRef } from 'preact';
import './drawing.ts';

/**
 * A place in a view for elements that someone else made: a rendered form, a card, the map. They are moved in when the
 * place first appears, directly into the parent, and stay there with everything bound to them. An empty hidden anchor
 * marks the place; the view never redraws what stands after it, and takes it away together with the place.
 */
export class ForeignElements extends Component<{ take: () => Iterable<Element> }> {
  anchor = createRef<HTMLSpanElement>();
  elements: Element[] = [];

  override componentDidMount(): void {
    this.elements = [...this.props.take()];
    this.anchor.current?.after(...this.elements);
  }

  override shouldComponentUpdate(): boolean {
    return false;
  }

  override componentWillUnmount(): void {
    const parent = this.anchor.current?.parentNode;
    for (const element of this.elements) if (element.parentNode === parent) element.remove();
  }

  render() {
    return <span hidden ref={this.anchor} />;
  }
}
