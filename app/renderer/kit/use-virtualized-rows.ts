import { type UIEvent, useState } from 'react';
import { useHasPageBeenIdle } from './use-has-page-been-idle';

interface VirtualizedRowsOptions {
  count: number;
  /** In pixels. */
  rowHeight: number;
  /**
   * The number of rows to render. Must be higher than the number of visible rows, so that the keyboard can reach the
   * rows next to them.
   */
  onPage: number;
  before: number;
  /** The first visible row when the list opens. */
  opening?: number;
}

/**
 * Returns which rows of a long list to render: those in and around the visible area, and the one with the focus. All
 * rows have the same height.
 */
export function useVirtualizedRows({
  count,
  rowHeight,
  onPage,
  before,
  opening = 0,
}: VirtualizedRowsOptions) {
  const [firstInSight, setFirstInSight] = useState(opening);
  const [focused, setFocused] = useState(-1);
  const isRestDue = useHasPageBeenIdle();
  const from = Math.max(0, firstInSight - before);
  const inSight = firstInSight - from + Math.ceil(window.innerHeight / rowHeight);
  const end = Math.min(count, from + (isRestDue ? onPage : Math.min(onPage, inSight)));
  return {
    drawn: [...Array(count).keys()].filter(
      (index) => (index >= from && index < end) || index === focused,
    ),
    focused,
    setFocused,
    onScroll: ({ currentTarget }: UIEvent<HTMLElement>) =>
      setFirstInSight(Math.floor(currentTarget.scrollTop / rowHeight)),
  };
}
