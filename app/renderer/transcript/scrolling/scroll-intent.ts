import type { ChatViewport } from './chat-viewport';
import { isAtEnd } from './scroll-rules';
import { keepExpandingContentInView } from './scroll-to-opening-content';

const UPWARD_KEYS: ReadonlySet<string> = new Set(['ArrowUp', 'Home', 'PageUp', 'Shift+ ']);
const SCROLL_KEYS: ReadonlySet<string> = new Set([
  ...UPWARD_KEYS,
  ' ',
  'ArrowDown',
  'End',
  'PageDown',
]);

export type ScrollIntent = 'up' | 'stay' | null;

export function getScrollIntentFromWheel(
  { deltaX, deltaY }: Pick<WheelEvent, 'deltaX' | 'deltaY'>,
  isScrolling: boolean,
): ScrollIntent {
  if (Math.abs(deltaY) <= Math.max(1, Math.abs(deltaX))) return null;
  if (deltaY < 0) return 'up';
  return isScrolling ? 'stay' : null;
}

export function getScrollIntentFromKey(
  { key, shiftKey }: Pick<KeyboardEvent, 'key' | 'shiftKey'>,
  isScrolling: boolean,
): ScrollIntent {
  const pressed = shiftKey && key === ' ' ? 'Shift+ ' : key;
  if (UPWARD_KEYS.has(pressed)) return 'up';
  return isScrolling && SCROLL_KEYS.has(pressed) ? 'stay' : null;
}

const EDITABLE = 'input, select, textarea, [contenteditable]:not([contenteditable="false"])';
const DISCLOSURE = '[aria-expanded]';
const ANCHOR_LINK = 'a[href^="#"]';
const CONTROL = 'a, button';

/** Returns whether a key is meant for the transcript. The focus must be in the transcript, or nowhere. */
function isKeyForTranscript(scroller: Element, { target, defaultPrevented }: KeyboardEvent) {
  if (defaultPrevented || !(target instanceof Element) || target.closest(EDITABLE)) return false;
  return target === document.body || scroller.contains(target);
}

/**
 * Watches how the user moves in the transcript. Stops auto-scrolling after the user has scrolled up, opened something,
 * or moved the focus with the tab key. Resumes it when the user returns to the end.
 */
export function watchScrollIntent(
  scroller: HTMLElement,
  viewport: ChatViewport,
  /** Called when older messages may be needed. */
  onApproachTop: () => void,
): () => void {
  const listeners = new AbortController();
  const passive = { passive: true, signal: listeners.signal };
  const capture = { capture: true, signal: listeners.signal };
  const isReady = () => viewport.ready.getSnapshot();
  /** After the user has scrolled, ignore late scroll events that would turn auto-scrolling on again. */
  let ignoresScrollToEnd = false;
  const act = (intent: ScrollIntent) => {
    if (!intent || !isReady()) return;
    viewport.read();
    ignoresScrollToEnd = true;
    requestAnimationFrame(() => {
      ignoresScrollToEnd = false;
    });
    if (intent === 'up') onApproachTop();
  };
  let endUnfolding = () => {};
  const watchToggle = (line: Element) => {
    if (!isReady()) return;
    act('stay');
    endUnfolding();
    if (line.ariaExpanded !== 'false') return;
    endUnfolding = keepExpandingContentInView(scroller, line, viewport, (distance) => {
      act('stay');
      viewport.scrollBy(distance);
    });
  };
  let previousTop = scroller.scrollTop;
  let isDragging = false;
  let isTabbing = false;

  scroller.addEventListener(
    'wheel',
    (event) => {
      endUnfolding();
      act(getScrollIntentFromWheel(event, viewport.isMoving));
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
      if (line) watchToggle(line);
      else if (target.closest(ANCHOR_LINK)) act('stay');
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
      if (line) watchToggle(line);
      else act(getScrollIntentFromKey(event, viewport.isMoving));
    },
    capture,
  );
  scroller.addEventListener(
    'focusin',
    ({ target }) => {
      // Whether the user has focused a text field. This stops auto-scrolling, because it would move the field out of
      // view.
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
      // Replaces the browser's own handling of the key. The browser would scroll through all rows, and stop too early
      // because their heights change when they are measured.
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
        else if (movedBy > 0 && !ignoresScrollToEnd && isAtEnd(scroller)) viewport.reachBottom();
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
