import { type UIEvent, useState } from 'react';

interface WindowedRows {
  count: number;
  /** In pixels. */
  rowHeight: number;
  /** More than are ever in sight, with some on both sides for the keyboard. */
  onPage: number;
  before: number;
  /** The first row in sight when the list opens. */
  opening?: number;
}

/** Of a long list of equal rows only those around the ones in sight are drawn, and the focused one. */
export function useWindowedRows({ count, rowHeight, onPage, before, opening = 0 }: WindowedRows) {
  const [firstInSight, setFirstInSight] = useState(opening);
  const [focused, setFocused] = useState(-1);
  const from = Math.max(0, firstInSight - before);
  return {
    drawn: [...Array(count).keys()].filter(
      (place) => (place >= from && place < from + onPage) || place === focused,
    ),
    focused,
    setFocused,
    onScroll: ({ currentTarget }: UIEvent<HTMLElement>) =>
      setFirstInSight(Math.floor(currentTarget.scrollTop / rowHeight)),
  };
}
