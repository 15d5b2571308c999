const stops =
  ':is(a[href], button, input, select, textarea, [contenteditable="true"], [tabindex]):not([data-radix-focus-guard])';

/** Describes where the focus was, so that a nearby element can get it if the focused element no longer exists. */
export type FocusRestorePoint = {
  element: HTMLElement;
  path: { parent: Element; index: number }[];
  before: FocusRestorePoint | null;
};

const placesBeforeOverlay = new WeakMap<Element, FocusRestorePoint | null>();

export function storeFocusBeforeOverlay(
  overlay: Element,
  previousFocus: FocusRestorePoint | null,
): void {
  placesBeforeOverlay.set(overlay, previousFocus);
}

export function createFocusRestorePoint(
  focusedElement: Element | null | undefined,
): FocusRestorePoint | null {
  if (!(focusedElement instanceof HTMLElement) || focusedElement === document.body) return null;
  const path: FocusRestorePoint['path'] = [];
  let child: Element = focusedElement;
  while (child.parentElement && child !== document.body && !placesBeforeOverlay.has(child)) {
    const parent = child.parentElement;
    path.push({ parent, index: [...parent.children].indexOf(child) });
    child = parent;
  }
  return { element: focusedElement, path, before: placesBeforeOverlay.get(child) ?? null };
}

/**
 * Focuses an element, and returns whether that succeeded. Fails for hidden, disabled, inert and removed elements.
 * Succeeds if the element immediately passes the focus on to another one.
 */
export function tryFocus(element: HTMLElement): boolean {
  let hasReceivedFocus = false;
  const onFocus = () => {
    hasReceivedFocus = true;
  };
  element.addEventListener('focus', onFocus);
  element.focus();
  element.removeEventListener('focus', onFocus);
  // A window in the background fires no focus events, so `activeElement` is checked as well.
  return hasReceivedFocus || document.activeElement === element;
}

/**
 * Focuses the child at `index` or an element in it. If that isn't possible, tries the elements after it, and then those
 * before it.
 */
function focusNear(parent: Element, index: number): boolean {
  const childNow = parent.children[index];
  const isBefore = (stop: Element) =>
    !childNow || (childNow.compareDocumentPosition(stop) & Node.DOCUMENT_POSITION_PRECEDING) !== 0;
  const focusableElements = [...parent.querySelectorAll<HTMLElement>(stops)].filter(
    (stop) => stop.tabIndex >= 0,
  );
  return [
    ...focusableElements.filter((stop) => !isBefore(stop)),
    ...focusableElements.filter((stop) => isBefore(stop)).reverse(),
  ].some(tryFocus);
}

let returning = false;

/**
 * Returns whether `returnFocusTo` is currently moving the focus. Lets event handlers ignore such a change of the focus.
 */
export const isFocusBeingRestored = (): boolean => returning;

/** Focuses an element inside `parent` near the child with this index, or else `parent` itself. */
const focusWithin = (parent: Element, index: number) =>
  focusNear(parent, index) ||
  (parent instanceof HTMLElement && parent.hasAttribute('tabindex') && tryFocus(parent));

/**
 * Returns the focus to the element that had it before. If that element no longer exists, focuses the nearest remaining
 * one.
 */
export function returnFocusTo(previousPlace: FocusRestorePoint): void {
  returning = true;
  try {
    for (let from: FocusRestorePoint | null = previousPlace; from; from = from.before) {
      if (tryFocus(from.element)) return;
      if (from.path.some(({ parent, index }) => parent.isConnected && focusWithin(parent, index)))
        return;
    }
  } finally {
    returning = false;
  }
}
