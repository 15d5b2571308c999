import type { ChatViewport } from './chat-viewport';
import type { RowVirtualizer } from './row-heights';

/** Returns the beginning of the first visible line, or the element there if it has no text, such as a picture. */
function findFirstLine(list: Element, scroller: Element): CaretPosition | Element | null {
  const x = list.getBoundingClientRect().left + 1;
  const y = scroller.getBoundingClientRect().top + 1;
  const element = document.elementFromPoint(x, y);
  if (!list.contains(element)) return null;
  const caret = document.caretPositionFromPoint(x, y);
  return caret?.offsetNode instanceof Text ? caret : element;
}

/**
 * Creates a function that keeps the first visible line in place when the width of the transcript has changed, because
 * its lines then wrap differently. Call it before the virtualizer receives the new heights of the rows.
 */
export function createKeepFirstLine(viewport: ChatViewport) {
  let width = 0;
  let line: ReturnType<typeof findFirstLine> = null;
  let lineTop = 0;
  /** The scroll position at which the line is in place. */
  let scrollTop = 0;
  /** Returns the distance of the line from the top of the window, or null if the line is no longer on the page. */
  const measureTop = () => {
    const bounds = line instanceof Element ? line.getBoundingClientRect() : line?.getClientRect();
    return bounds?.height ? bounds.top : null;
  };

  return (list: HTMLElement, newWidth: number, virtualizer: RowVirtualizer): void => {
    const formerWidth = width;
    width = newWidth;
    const { scrollElement, shouldAdjustScrollPositionOnItemSizeChange: usualRule } = virtualizer;
    if (newWidth === formerWidth || formerWidth === 0 || !scrollElement) return;
    if (viewport.isMoving || viewport.following.getSnapshot()) {
      line = null;
      return;
    }
    // Keeps the same line until the user scrolls. Otherwise, the text would drift while the width keeps changing.
    if (Math.abs(scrollElement.scrollTop - scrollTop) > 1 || measureTop() === null) {
      // Restores the former width for a moment, to find the line that was the first one.
      list.style.width = `${formerWidth}px`;
      line = findFirstLine(list, scrollElement);
      lineTop = measureTop() ?? 0;
      list.style.width = '';
    }
    const growthAbove = Math.round((measureTop() ?? lineTop) - lineTop);
    const row = virtualizer.getVirtualItemForOffset(virtualizer.scrollOffset ?? 0);
    // Scrolls by the growth of the row above the line. The virtualizer measures the rest of the row afterwards.
    virtualizer.shouldAdjustScrollPositionOnItemSizeChange = () => true;
    if (row) virtualizer.resizeItem(row.index, row.size + growthAbove);
    virtualizer.shouldAdjustScrollPositionOnItemSizeChange = usualRule;
    // Waits until all rows have been measured, because the transcript also scrolls by the growth of those above.
    queueMicrotask(() => {
      scrollTop = scrollElement.scrollTop;
    });
  };
}
