import { useEffect, useInsertionEffect, useRef } from 'react';
import { createFocusRestorePoint, type FocusRestorePoint, returnFocusTo } from './focus-place';

/**
 * Returns the focus to the previously focused element when `isInProgress` becomes false, unless another element has the
 * focus by then.
 */
export function useRestorePreviousFocusWhenDone(isInProgress: boolean): void {
  const previousFocus = useRef<FocusRestorePoint | null>(null);
  // Use an insertion effect, because by the time an ordinary effect runs, a new element may already have taken the
  // focus.
  useInsertionEffect(() => {
    if (isInProgress) previousFocus.current = createFocusRestorePoint(document.activeElement);
  }, [isInProgress]);
  useEffect(() => {
    if (isInProgress || !previousFocus.current) return;
    if (document.activeElement === document.body) returnFocusTo(previousFocus.current);
    previousFocus.current = null;
  }, [isInProgress]);
}
