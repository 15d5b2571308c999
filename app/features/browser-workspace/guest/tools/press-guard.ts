import { engine } from './engine';

/** All that a press makes, in the order in which it comes. */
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
/** Nobody may have asked how the press ended: the next ones are the user's own. */
const LONGEST_MS = 2000;

let end = () => '';

/** The page can move something else under the pointer at the last moment: then the press is nobody's. */
export function guardPress(receiver: Element): void {
  end();
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let other: string | null = null;
  let outlivedStart = false;
  let wasReplaced = false;
  const listener = (event: Event) => {
    if (!event.isTrusted) return;
    const path = event.composedPath();
    other ??= path.includes(receiver) ? '' : engine().previewNode(path[0] as Node);
    if (event.type === 'pointerup' && outlivedStart && !path.includes(receiver)) {
      const preview = engine().previewNode(receiver);
      wasReplaced = path.some(
        (node) => node instanceof Element && engine().previewNode(node) === preview,
      );
    }
    if (!other) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of EVENTS) window.addEventListener(type, listener, options);
  // Many menus act on the button's way down: what the page removes then has been pressed.
  const lookAgain = () => queueMicrotask(() => (outlivedStart = receiver.isConnected));
  window.addEventListener('mousedown', lookAgain, { signal: listening.signal });
  const timer = setTimeout(() => listening.abort(), LONGEST_MS);
  end = () => {
    clearTimeout(timer);
    listening.abort();
    end = () => '';
    // Drawn anew before the button came up again, neither of the two hears of a click.
    return other || (wasReplaced ? 'a new one of its kind' : '');
  };
}

export const endPress = (): string => end();
