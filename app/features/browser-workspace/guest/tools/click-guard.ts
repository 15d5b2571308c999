import { getPageAutomationEngine } from './engine';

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
 * Blocks the next click unless it hits `expectedElement`, because the page may move another element under the pointer
 * at the last moment.
 */
export function blockNextClickOnOtherElements(expectedElement: Element): void {
  end();
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let wrongElement: string | null = null;
  let isConnectedAfterMouseDown = false;
  let wasReplaced = false;
  const listener = (event: Event) => {
    if (!event.isTrusted) return;
    const path = event.composedPath();
    wrongElement ??= path.includes(expectedElement)
      ? ''
      : getPageAutomationEngine().previewNode(path[0] as Node);
    // Detects that the page has replaced the element with an identical copy since `mousedown`.
    if (
      event.type === 'pointerup' &&
      isConnectedAfterMouseDown &&
      !path.includes(expectedElement)
    ) {
      const preview = getPageAutomationEngine().previewNode(expectedElement);
      wasReplaced = path.some(
        (node) =>
          node instanceof Element && getPageAutomationEngine().previewNode(node) === preview,
      );
    }
    if (!wrongElement) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of EVENTS) window.addEventListener(type, listener, options);
  // Checks whether `mousedown` has removed the element from the page, as many menus do with the clicked item.
  const checkConnection = () =>
    queueMicrotask(() => (isConnectedAfterMouseDown = expectedElement.isConnected));
  window.addEventListener('mousedown', checkConnection, { signal: listening.signal });
  const timer = setTimeout(() => listening.abort(), MAX_GUARD_MS);
  end = () => {
    clearTimeout(timer);
    listening.abort();
    end = () => '';
    // If the page replaces the element while the mouse button is down, neither the old nor the new element gets a
    // click. This therefore counts as an obstacle.
    return wrongElement || (wasReplaced ? 'a new copy of the element' : '');
  };
}

export const unblockClicksAndDescribeObstacle = (): string => end();
