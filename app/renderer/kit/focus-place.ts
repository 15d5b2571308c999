const stops =
  ':is(a[href], button, input, select, textarea, [contenteditable="true"], [tabindex]):not([data-radix-focus-guard])';

/** Describes where the focus was, so that it can return to a nearby element if the focused one no longer exists. */
export type FocusPlace = {
  element: HTMLElement;
  /** The ancestors of the element, from the innermost one, with the index of the child that contains it. */
  path: { parent: Element; index: number }[];
  /** Where the focus was before the menu or dialog opened that contains the element. */
  before: FocusPlace | null;
};

const placesBeforeSurface = new WeakMap<Element, FocusPlace | null>();

/**
 * Stores where the focus was before a menu or dialog opened. `returnFocusTo` uses this if the elements in it are gone.
 */
export function storeFocusBeforeSurface(surface: Element, previousFocus: FocusPlace | null): void {
  placesBeforeSurface.set(surface, previousFocus);
}

export function getFocusPlace(element: Element | null | undefined): FocusPlace | null {
  if (!(element instanceof HTMLElement) || element === document.body) return null;
  const path: FocusPlace['path'] = [];
  let child: Element = element;
  while (child.parentElement && child !== document.body && !placesBeforeSurface.has(child)) {
    const parent = child.parentElement;
    path.push({ parent, index: [...parent.children].indexOf(child) });
    child = parent;
  }
  return { element, path, before: placesBeforeSurface.get(child) ?? null };
}

/**
 * Focuses an element, and returns whether that worked. It doesn't for hidden, disabled, inert and removed elements. It
 * counts as successful if the element immediately passes the focus on to another one.
 */
export function tryFocus(element: HTMLElement): boolean {
  let hasReceivedFocus = false;
  const onFocus = () => {
    hasReceivedFocus = true;
  };
  element.addEventListener('focus', onFocus);
  element.focus();
  element.removeEventListener('focus', onFocus);
  // In a background window, elements can become active without a focus event.
  return hasReceivedFocus || document.activeElement === element;
}

/** Focuses the first focusable element from the child with this index onwards, or else the nearest one before it. */
function focusNear(parent: Element, index: number): boolean {
  const childNow = parent.children[index];
  const isBefore = (stop: Element) =>
    !childNow || (childNow.compareDocumentPosition(stop) & Node.DOCUMENT_POSITION_PRECEDING) !== 0;
  const all = [...parent.querySelectorAll<HTMLElement>(stops)].filter((stop) => stop.tabIndex >= 0);
  return [
    ...all.filter((stop) => !isBefore(stop)),
    ...all.filter((stop) => isBefore(stop)).reverse(),
  ].some(tryFocus);
}

let returning = false;

/** Returns whether `returnFocusTo` is moving the focus right now. If not, the user has moved it. */
export const isFocusReturning = () => returning;

/** Focuses an element inside `parent` near the child with this index, or else `parent` itself. */
const focusWithin = (parent: Element, index: number) =>
  focusNear(parent, index) ||
  (parent instanceof HTMLElement && parent.hasAttribute('tabindex') && tryFocus(parent));

/** Returns the focus to a previous place. If the element no longer exists there, focuses the nearest one that does. */
export function returnFocusTo(place: FocusPlace): void {
  returning = true;
  try {
    for (let from: FocusPlace | null = place; from; from = from.before) {
      if (tryFocus(from.element)) return;
      if (from.path.some(({ parent, index }) => parent.isConnected && focusWithin(parent, index)))
        return;
    }
  } finally {
    returning = false;
  }
}
