import { ForeignElements } from '../../foundation/store/foreign-elements.tsx';

/** Takes the elements out of the holding element in which they wait, and the emptied one out of the page. */
function takeFrom(domId: string | undefined): Element[] {
  const holder = domId ? document.getElementById(domId) : null;
  const elements = [...(holder?.children ?? [])];
  holder?.remove();
  return elements;
}

/**
 * The place in a panel where its contents go. They are moved in when the panel is first drawn, with everything bound
 * to them, and are never drawn again.
 */
export function ExternalWrapper({ domId }: { domId?: string }) {
  return <ForeignElements take={() => takeFrom(domId)} />;
}
