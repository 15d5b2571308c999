import { type UIEvent, useState } from 'react';
import { useRestDue } from './use-rest-due';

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
  const isRestDue = useRestDue();
  const from = Math.max(0, firstInSight - before);
  const inSight = firstInSight - from + Math.ceil(window.innerHeight / rowHeight);
  const end = Math.min(count, from + (isRestDue ? onPage : Math.min(onPage, inSight)));
  return {
    drawn: [...Array(count).keys()].filter(
      (place) => (place >= from && place < end) || place === focused,
    ),
    focused,
    setFocused,
    onScroll: ({ currentTarget }: UIEvent<HTMLElement>) =>
      setFirstInSight(Math.floor(currentTarget.scrollTop / rowHeight)),
  };
}
