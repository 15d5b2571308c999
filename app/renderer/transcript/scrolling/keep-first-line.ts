import type { ChatViewport } from './chat-viewport';
import type { RowVirtualizer } from './row-heights';
import { getVisibleExtent } from './visible-extent';

/** The height of the fade at the top of the transcript (`--space-4`), and of the space below the letters of a line. */
const UNREADABLE_HEIGHT = 16 + 6;

/** Returns the beginning of the first readable line, or the element there if it has no text, such as a picture. */
function findFirstLine(scroller: HTMLElement): CaretPosition | Element | null {
  const list = scroller.querySelector('.chat-message-list');
  const left = list?.getBoundingClientRect().left ?? 0;
  const top = getVisibleExtent(scroller).top + UNREADABLE_HEIGHT;
  const caret = document.caretPositionFromPoint(left + 1, top);
  const node = caret?.offsetNode;
  if (!node?.parentElement?.closest('.chat-message-list__row')) return null;
  return node instanceof Element ? node : caret;
}

/** Keeps the first readable line in place when the width of the transcript changes and the text wraps differently. */
export function createFirstLineKeeper(viewport: ChatViewport) {
  let line: ReturnType<typeof findFirstLine> = null;
  let lineTop = 0;
  let scrollTop = 0;
  let width = 0;
  const hasScrolled = (scroller: Element) => Math.abs(scroller.scrollTop - scrollTop) > 1;
  /** Returns how far the line has moved down, or null if it is no longer on the page. */
  const measureMovement = () => {
    const bounds = line instanceof Element ? line.getBoundingClientRect() : line?.getClientRect();
    return bounds?.height ? bounds.top - lineTop : null;
  };
  const record = (scroller: HTMLElement) => {
    if (viewport.following.getSnapshot()) return;
    // Keeps a line that is still in place. Otherwise, the text would drift while the width keeps changing.
    if (Math.abs(measureMovement() ?? Infinity) > 1) {
      line = findFirstLine(scroller);
      lineTop += measureMovement() ?? 0;
    }
    scrollTop = scroller.scrollTop;
  };
  return {
    scrollEnded(scroller: HTMLElement): void {
      if (hasScrolled(scroller)) record(scroller);
    },
    /** Call this before the virtualizer receives the new height of a row. */
    rowMeasured(newWidth: number, virtualizer: RowVirtualizer): void {
      const scroller = virtualizer.scrollElement;
      if (!scroller) return;
      const isScrolling = viewport.isMoving || hasScrolled(scroller);
      const mustKeepLine = newWidth !== width && !viewport.following.getSnapshot();
      width = newWidth;
      // The line is recorded when the scrolling ends.
      if (isScrolling) return;
      // Waits until the virtualizer has moved all rows.
      queueMicrotask(() => {
        const movement = mustKeepLine && measureMovement();
        if (movement) virtualizer.scrollToOffset(scroller.scrollTop + movement);
        record(scroller);
      });
    },
  };
}
