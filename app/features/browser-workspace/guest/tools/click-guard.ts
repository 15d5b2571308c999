import { getPageAutomationEngine } from './engine';
import { elementAt, isWithin } from './page-tree';

/** All events of a click, in the order in which the browser dispatches them. */
const EVENTS = [
  'pointerdown',
  'mousedown',
  'pointerup',
  'mouseup',
  'click',
  'auxclick',
  'contextmenu',
  'dblclick',
] as const;
/**
 * Clicks are unblocked after this time at the latest, so that the user's own clicks work again even if
 * `unblockClicksAndDescribeObstacle` is never called.
 */
const MAX_GUARD_MS = 2000;

let end = () => '';

/**
 * Describes the element under the pointer if the page has moved or replaced the expected element while the mouse button
 * was down, because the expected element then gets no click. Returns an empty string if the element was covered or
 * removed, because the page may have reacted to `mousedown`.
 */
function describeUnexpectedElement(
  path: readonly EventTarget[],
  expectedElement: Element,
  { clientX, clientY }: PointerEvent,
): string {
  const describe = (element: Element) => getPageAutomationEngine().previewNode(element);
  const description = describe(expectedElement);
  const elements = path.filter((each) => each instanceof Element);
  if (elements.some((each) => describe(each) === description)) return 'a new copy of the element';
  const { left, top, right, bottom, width } = expectedElement.getBoundingClientRect();
  const isUnderPointer = left <= clientX && clientX <= right && top <= clientY && clientY <= bottom;
  return width === 0 || isUnderPointer ? '' : describe(elements[0] ?? document.body);
}

/**
 * Blocks the next click unless it hits `expectedElement`, because the page may move another element under the pointer
 * at the last moment.
 */
export function blockNextClickOnOtherElements(expectedElement: Element): void {
  end();
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let wrongElement: string | null = null;
  let isHitAfterMouseDown = false;
  let elementAtEnd = '';
  const listener = (event: Event) => {
    if (!event.isTrusted) return;
    const path = event.composedPath();
    wrongElement ??= path.includes(expectedElement)
      ? ''
      : getPageAutomationEngine().previewNode(path[0] as Node);
    if (event.type === 'pointerup' && isHitAfterMouseDown && !path.includes(expectedElement)) {
      elementAtEnd = describeUnexpectedElement(path, expectedElement, event as PointerEvent);
    }
    if (!wrongElement) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of EVENTS) window.addEventListener(type, listener, options);
  // Checks whether the page has reacted to `mousedown` itself, as many menus do.
  const checkHit = (event: MouseEvent) =>
    queueMicrotask(() => {
      const hit = elementAt({ x: event.clientX, y: event.clientY });
      isHitAfterMouseDown = hit !== null && isWithin(hit, expectedElement);
    });
  window.addEventListener('mousedown', checkHit, { signal: listening.signal });
  const timer = setTimeout(() => listening.abort(), MAX_GUARD_MS);
  end = () => {
    clearTimeout(timer);
    listening.abort();
    end = () => '';
    return wrongElement || elementAtEnd;
  };
}

export const unblockClicksAndDescribeObstacle = (): string => end();
