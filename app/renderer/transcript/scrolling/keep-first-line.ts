import type { ChatViewport } from './chat-viewport';
import type { RowVirtualizer } from './row-heights';
import { getVisibleExtent } from './visible-extent';

/** The height of the fade at the top of the transcript, and of the space below the letters of a line, in pixels. */
const UNREADABLE_HEIGHT = 16 + 6;

/** Returns the beginning of the first readable line, or the element there if it has no text, such as a picture. */
function findFirstLine(list: Element, scroller: HTMLElement): CaretPosition | Element | null {
  const x = list.getBoundingClientRect().left + 1;
  const y = getVisibleExtent(scroller).top + UNREADABLE_HEIGHT;
  const element = document.elementFromPoint(x, y);
  if (!list.contains(element)) return null;
  const caret = document.caretPositionFromPoint(x, y);
  return caret?.offsetNode instanceof Text ? caret : element;
}

/**
 * Creates a function that keeps the first readable line in place when the width of the transcript has changed, because
 * its lines then wrap differently. Call it for each measured row, before the virtualizer receives the new height.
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
    if (!scrollElement) return;
    // Waits until all rows have been measured, because the transcript also scrolls by the growth of those above.
    queueMicrotask(() => {
      if (Math.abs((measureTop() ?? Infinity) - lineTop) > 1) line = null;
      else scrollTop = scrollElement.scrollTop;
    });
    if (newWidth === formerWidth || formerWidth === 0) return;
    if (viewport.isMoving || viewport.following.getSnapshot()) return;
    // Keeps the same line until it moves. Otherwise, the text would drift while the width keeps changing.
    if (Math.abs(scrollElement.scrollTop - scrollTop) > 1 || measureTop() === null) {
      // Restores the former width for a moment, to find the line that was the first one.
      list.style.width = `${formerWidth}px`;
      line = findFirstLine(list, scrollElement);
      lineTop = measureTop() ?? 0;
      list.style.width = '';
    }
    const row = virtualizer.getVirtualItemForOffset(virtualizer.scrollOffset ?? 0);
    const element = row && virtualizer.elementsCache.get(row.key);
    if (!line || !element) return;
    // If the line is in the next row, the whole first row is above it.
    const isInRow = element.contains(line instanceof Element ? line : line.offsetNode);
    const growthAbove = isInRow
      ? (measureTop() ?? lineTop) - lineTop
      : element.offsetHeight - row.size;
    // Scrolls by the growth of the row above the line. The virtualizer measures the rest of the row afterwards.
    virtualizer.shouldAdjustScrollPositionOnItemSizeChange = () => true;
    virtualizer.resizeItem(row.index, row.size + Math.round(growthAbove));
    virtualizer.shouldAdjustScrollPositionOnItemSizeChange = usualRule;
  };
}
