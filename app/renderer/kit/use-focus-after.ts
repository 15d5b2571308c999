import { useEffect, useInsertionEffect, useRef } from 'react';
import { type FocusPlace, placeOf, returnFocusTo } from './focus-place';

/** Whoever has lost the focus to something that is over now goes on where they were. */
export function useFocusAfter(isUnderWay: boolean): void {
  const before = useRef<FocusPlace | null>(null);
  // The last moment at which the focus is still there.
  useInsertionEffect(() => {
    if (isUnderWay) before.current = placeOf(document.activeElement);
  }, [isUnderWay]);
  useEffect(() => {
    if (isUnderWay || !before.current) return;
    if (document.activeElement === document.body) returnFocusTo(before.current);
    before.current = null;
  }, [isUnderWay]);
}
