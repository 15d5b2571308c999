import { getEngine } from './engine';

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
 * After this time, the guard ends by itself, so that it doesn't block clicks of the user if `endClickGuardAndReportObstacle` isn't called.
 */
const MAX_GUARD_MS = 2000;

let end = () => '';

/**
 * Blocks the next click if it hits another element than `receiver`, because the page may move something else under the
 * pointer at the last moment.
 */
export function blockNextClickOutside(receiver: Element): void {
  end();
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let wrongElement: string | null = null;
  let isConnectedAfterMouseDown = false;
  let wasReplaced = false;
  const listener = (event: Event) => {
    if (!event.isTrusted) return;
    const path = event.composedPath();
    wrongElement ??= path.includes(receiver) ? '' : getEngine().previewNode(path[0] as Node);
    if (event.type === 'pointerup' && isConnectedAfterMouseDown && !path.includes(receiver)) {
      const preview = getEngine().previewNode(receiver);
      wasReplaced = path.some(
        (node) => node instanceof Element && getEngine().previewNode(node) === preview,
      );
    }
    if (!wrongElement) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of EVENTS) window.addEventListener(type, listener, options);
  // Many menus remove the clicked element on `mousedown`. The click has then succeeded and isn't reported as failed.
  const checkConnection = () =>
    queueMicrotask(() => (isConnectedAfterMouseDown = receiver.isConnected));
  window.addEventListener('mousedown', checkConnection, { signal: listening.signal });
  const timer = setTimeout(() => listening.abort(), MAX_GUARD_MS);
  end = () => {
    clearTimeout(timer);
    listening.abort();
    end = () => '';
    // If the page replaces an element between `mousedown` and `mouseup`, neither the old nor the new one gets a click
    // event.
    return wrongElement || (wasReplaced ? 'a new copy of the element' : '');
  };
}

export const endClickGuardAndReportObstacle = (): string => end();
