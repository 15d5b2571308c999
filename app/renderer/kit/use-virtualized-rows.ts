import { type UIEvent, useState } from 'react';
import { useIsInitialRenderingFinished } from './use-has-page-been-idle';

interface VirtualizedRowsOptions {
  count: number;
  /** In pixels. */
  rowHeight: number;
  /**
   * The number of rows to render. It must exceed the number of visible rows, so that the keyboard can reach the next
   * ones.
   */
  rowsToRender: number;
  /** The number of rows to render above the visible area. */
  rowsAbove: number;
  /** The index of the first visible row when the list opens. */
  initialFirstRow?: number;
}

/**
 * Returns which rows of a long list to render: those in and around the visible area, and the one with the focus. All
 * rows have the same height.
 */
export function useVirtualizedRows({
  count,
  rowHeight,
  rowsToRender,
  rowsAbove,
  initialFirstRow = 0,
}: VirtualizedRowsOptions) {
  const [firstVisible, setFirstVisible] = useState(initialFirstRow);
  const [focused, setFocused] = useState(-1);
  const hasPageBeenIdle = useIsInitialRenderingFinished();
  const first = Math.max(0, firstVisible - rowsAbove);
  const countUntilWindowBottom = firstVisible - first + Math.ceil(window.innerHeight / rowHeight);
  // Renders the rows below the visible area later, so that the page appears sooner.
  const renderedCount = hasPageBeenIdle
    ? rowsToRender
    : Math.min(rowsToRender, countUntilWindowBottom);
  const end = Math.min(count, first + renderedCount);
  const isRendered = (index: number) => (index >= first && index < end) || index === focused;
  return {
    drawn: [...Array(count).keys()].filter(isRendered),
    focused,
    setFocused,
    onScroll: ({ currentTarget }: UIEvent<HTMLElement>) =>
      setFirstVisible(Math.floor(currentTarget.scrollTop / rowHeight)),
  };
}
