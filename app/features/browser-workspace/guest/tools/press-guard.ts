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
  const listener = (event: Event) => {
    if (!event.isTrusted) return;
    const [pressed] = event.composedPath();
    other ??= event.composedPath().includes(receiver) ? '' : engine().previewNode(pressed as Node);
    if (!other) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of EVENTS) window.addEventListener(type, listener, options);
  const timer = setTimeout(() => listening.abort(), LONGEST_MS);
  end = () => {
    clearTimeout(timer);
    listening.abort();
    end = () => '';
    return other ?? '';
  };
}

export const endPress = (): string => end();
