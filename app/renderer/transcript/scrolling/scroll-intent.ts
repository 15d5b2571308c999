import type { ChatViewport } from './chat-viewport';
import { revealUnfolding } from './reveal-unfolding';
import { isAtEnd } from './scroll-rules';

/** Keys that lead back into what was said, and those that take over a movement under way. */
const UPWARD_KEYS: ReadonlySet<string> = new Set(['ArrowUp', 'Home', 'PageUp', 'Shift+ ']);
const SCROLL_KEYS: ReadonlySet<string> = new Set([
  ...UPWARD_KEYS,
  ' ',
  'ArrowDown',
  'End',
  'PageDown',
]);

export type ScrollIntent = 'up' | 'stay' | null;

export function wheelIntent(
  { deltaX, deltaY }: Pick<WheelEvent, 'deltaX' | 'deltaY'>,
  isMoving: boolean,
): ScrollIntent {
  if (Math.abs(deltaY) <= Math.max(1, Math.abs(deltaX))) return null;
  if (deltaY < 0) return 'up';
  return isMoving ? 'stay' : null;
}

export function keyIntent(
  { key, shiftKey }: Pick<KeyboardEvent, 'key' | 'shiftKey'>,
  isMoving: boolean,
): ScrollIntent {
  const pressed = shiftKey && key === ' ' ? 'Shift+ ' : key;
  if (UPWARD_KEYS.has(pressed)) return 'up';
  return isMoving && SCROLL_KEYS.has(pressed) ? 'stay' : null;
}

const EDITABLE = 'input, select, textarea, [contenteditable]:not([contenteditable="false"])';
const DISCLOSURE = '[aria-expanded]';
const JUMP = 'a[href^="#"]';
const CONTROL = 'a, button';

/** The keys move the transcript when the focus is in it, or nowhere. */
function isKeyForTranscript(scroller: Element, { target, defaultPrevented }: KeyboardEvent) {
  if (defaultPrevented || !(target instanceof Element) || target.closest(EDITABLE)) return false;
  return target === document.body || scroller.contains(target);
}

/**
 * Hears what the user does with the transcript: whoever scrolls up, unfolds something or goes to it
 * by the tab key wants to read, and whoever returns to the end wants to follow it.
 */
export function followScrollIntent(
  scroller: HTMLElement,
  viewport: ChatViewport,
  /** Older messages may be wanted. */
  onApproachTop: () => void,
): () => void {
  const listeners = new AbortController();
  const passive = { passive: true, signal: listeners.signal };
  const capture = { capture: true, signal: listeners.signal };
  const isReady = () => viewport.ready.getSnapshot();
  /** The transcript's own last step to the end is told after the user has turned back from there. */
  let isTurningBack = false;
  const act = (intent: ScrollIntent) => {
    if (!intent || !isReady()) return;
    viewport.read();
    isTurningBack = true;
    requestAnimationFrame(() => {
      isTurningBack = false;
    });
    if (intent === 'up') onApproachTop();
  };
  let endUnfolding = () => {};
  const toggle = (line: Element) => {
    if (!isReady()) return;
    act('stay');
    endUnfolding();
    if (line.ariaExpanded !== 'false') return;
    endUnfolding = revealUnfolding(scroller, line, viewport, (distance) => {
      // Whoever comes to the end by this still reads.
      act('stay');
      viewport.scrollBy(distance);
    });
  };
  let previousTop = scroller.scrollTop;
  /** The pointer holds the scrollbar, or a finger the text. */
  let isDragging = false;
  let isTabbing = false;

  scroller.addEventListener(
    'wheel',
    (event) => {
      endUnfolding();
      act(wheelIntent(event, viewport.isMoving));
    },
    passive,
  );
  scroller.addEventListener(
    'pointerdown',
    ({ target, pointerType, button }) => {
      endUnfolding();
      isDragging = pointerType === 'touch' || target === scroller;
      if (viewport.isMoving) act('stay');
      if (button === 0 && (target as Element).closest(CONTROL)) viewport.pressControl();
    },
    passive,
  );
  const release = () => {
    isDragging = false;
    viewport.releaseControl();
  };
  window.addEventListener('pointerup', release, capture);
  window.addEventListener('pointercancel', release, capture);
  scroller.addEventListener(
    'click',
    ({ target }) => {
      if (!(target instanceof Element)) return;
      const line = target.closest(DISCLOSURE);
      if (line) toggle(line);
      else if (target.closest(JUMP)) act('stay');
    },
    capture,
  );
  window.addEventListener(
    'keydown',
    (event) => {
      isTabbing = event.key === 'Tab';
      if (!isKeyForTranscript(scroller, event)) return;
      const isPress = event.key === 'Enter' || event.key === ' ';
      const line = isPress && (event.target as Element).closest(DISCLOSURE);
      if (line) toggle(line);
      else act(keyIntent(event, viewport.isMoving));
    },
    capture,
  );
  scroller.addEventListener(
    'focusin',
    ({ target }) => {
      // Else the end would carry it away.
      const isField = (target as Element).matches(EDITABLE);
      if (isField || (isTabbing && target !== scroller)) act('stay');
    },
    { signal: listeners.signal },
  );
  scroller.addEventListener(
    'keydown',
    (event) => {
      const { key, shiftKey, altKey, metaKey } = event;
      if (shiftKey || altKey || metaKey || !isKeyForTranscript(scroller, event)) return;
      // The browser's own way there is long, and ends where rows are measured.
      if (key === 'Home') viewport.scrollBy(-scroller.scrollTop);
      else if (key === 'End') viewport.followLatest();
      else return;
      event.preventDefault();
    },
    { signal: listeners.signal },
  );
  scroller.addEventListener(
    'scroll',
    () => {
      const movedBy = scroller.scrollTop - previousTop;
      previousTop = scroller.scrollTop;
      if (isReady() && !viewport.isMoving) {
        if (isDragging && movedBy < -1) viewport.read();
        else if (movedBy > 0 && !isTurningBack && isAtEnd(scroller)) viewport.reachBottom();
        onApproachTop();
      }
      viewport.update();
    },
    passive,
  );
  return () => {
    listeners.abort();
    endUnfolding();
  };
}
