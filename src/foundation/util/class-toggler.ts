/** Whether the class was set when an element was first set up, and after the user's last toggle. */
interface ToggleState {
  defaultState: boolean;
  toggleState?: boolean;
}

/** The toggled states by element id, kept for the life of the page. */
const state: Record<string, ToggleState> = Object.create(null);

interface ToggleParameters {
  /** Remembers the toggles: always, or only inside an element that matches the selector. */
  saveState?: boolean | string;
}

function selectorText(selector: string | string[]): string {
  return Array.isArray(selector) ? selector.join(',') : selector;
}

/**
 * Lets an event on the elements found by a selector toggle a style class: on the element itself, on its nearest
 * ancestor that matches `closest`, or on those of the target's descendants that match `classToMatch`.
 */
function setupToggle(
  searchFor: string | string[],
  classToToggle: string,
  classToMatch?: string | string[] | null,
  closest?: string | null,
  event?: string | null,
  rootElement?: Element | null,
  params?: ToggleParameters | null,
): void {
  const searchSelector = selectorText(searchFor);
  const eventName = event || 'click';
  const saveState = params?.saveState;

  for (const found of (rootElement ?? document).querySelectorAll(searchSelector)) {
    const target = closest ? found.closest(closest) : found;
    if (!target) continue;
    const toggled = () =>
      classToMatch
        ? [...target.querySelectorAll(selectorText(classToMatch))].filter(
            (element) => !element.matches(searchSelector),
          )
        : [target];
    const isToggled = () => toggled().some((element) => element.classList.contains(classToToggle));
    const isRemembered = () =>
      saveState === true ||
      (typeof saveState === 'string' && !!saveState && !!rootElement?.closest(saveState));

    found.addEventListener(eventName, () => {
      for (const element of toggled()) element.classList.toggle(classToToggle);
      const entry = state[target.id];
      if (target.id && entry && isRemembered()) entry.toggleState = isToggled();
    });

    if (!saveState || !target.id) continue;
    const { defaultState, toggleState } = state[target.id] ?? {};
    if (toggleState === undefined || toggleState === defaultState) {
      state[target.id] = { defaultState: isToggled() };
    } else if (toggleState !== isToggled()) {
      // It doesn't bubble: an outer toggle around this one must stay as it is.
      found.dispatchEvent(new Event(eventName));
    }
  }
}

/** Makes parts of a page collapsible; templates and configured scripts use it by its published name. */
export const CssClassToggler = { setupToggle, state };
