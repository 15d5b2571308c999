const stops =
  ':is(a[href], button, input, select, textarea, [contenteditable="true"], [tabindex]):not([data-radix-focus-guard])';

/** A place that the focus can return to, also when the element itself is gone by then. */
export type FocusPlace = {
  element: HTMLElement;
  /** What the element stood in, from the inside out, and as which child. */
  path: { parent: Element; index: number }[];
  /** The way back from the surface that the element stood in. */
  before: FocusPlace | null;
};

const waysBack = new WeakMap<Element, FocusPlace | null>();

/** Names the way back from a surface, for places inside that don't outlast it. */
export function setWayBack(surface: Element, before: FocusPlace | null): void {
  waysBack.set(surface, before);
}

export function placeOf(element: Element | null | undefined): FocusPlace | null {
  if (!(element instanceof HTMLElement) || element === document.body) return null;
  const path: FocusPlace['path'] = [];
  let child: Element = element;
  while (child.parentElement && child !== document.body && !waysBack.has(child)) {
    const parent = child.parentElement;
    path.push({ parent, index: [...parent.children].indexOf(child) });
    child = parent;
  }
  return { element, path, before: waysBack.get(child) ?? null };
}

/**
 * The browser is the judge: what is hidden, disabled, inert or gone does not take the focus. What
 * passes it on at once has taken it.
 */
export function takesFocus(element: HTMLElement): boolean {
  let isTaken = false;
  const take = () => {
    isTaken = true;
  };
  element.addEventListener('focus', take);
  element.focus();
  element.removeEventListener('focus', take);
  // In a window that has not the keyboard itself nothing hears of it.
  return isTaken || document.activeElement === element;
}

/** Tries what stands in the child's place now, then what follows, then what comes before. */
function focusNear(parent: Element, index: number): boolean {
  const here = parent.children[index];
  const isBefore = (stop: Element) =>
    !here || (here.compareDocumentPosition(stop) & Node.DOCUMENT_POSITION_PRECEDING) !== 0;
  const all = [...parent.querySelectorAll<HTMLElement>(stops)].filter((stop) => stop.tabIndex >= 0);
  return [
    ...all.filter((stop) => !isBefore(stop)),
    ...all.filter((stop) => isBefore(stop)).reverse(),
  ].some(takesFocus);
}

let returning = false;

/** Whether the focus is just being returned, which is no sign that the user asks for anything. */
export const isFocusReturning = () => returning;

/** Where nothing is left to press, the page or panel itself keeps its user, if it can have the focus. */
const focusWithin = (parent: Element, index: number) =>
  focusNear(parent, index) ||
  (parent instanceof HTMLElement && parent.hasAttribute('tabindex') && takesFocus(parent));

/** Moves the focus to the place or to the nearest thing still there. */
export function returnFocusTo(place: FocusPlace): void {
  returning = true;
  try {
    for (let from: FocusPlace | null = place; from; from = from.before) {
      if (takesFocus(from.element)) return;
      if (from.path.some(({ parent, index }) => parent.isConnected && focusWithin(parent, index)))
        return;
    }
  } finally {
    returning = false;
  }
}
