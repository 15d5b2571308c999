import { useEffect, useInsertionEffect, useRef } from 'react';
import { type FocusPlace, getFocusPlace, returnFocusTo } from './focus-place';

/** Returns the focus to its previous element when `isActive` becomes false, if no other element has it by then. */
export function useReturnFocusAfter(isActive: boolean): void {
  const before = useRef<FocusPlace | null>(null);
  // An insertion effect runs before a new element can take the focus.
  useInsertionEffect(() => {
    if (isActive) before.current = getFocusPlace(document.activeElement);
  }, [isActive]);
  useEffect(() => {
    if (isActive || !before.current) return;
    if (document.activeElement === document.body) returnFocusTo(before.current);
    before.current = null;
  }, [isActive]);
}
