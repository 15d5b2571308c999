import { useEffect, useInsertionEffect, useRef } from 'react';
import { type FocusPlace, placeOf, returnFocusTo } from '../../kit/focus-place';

/** Whoever comes back from the settings goes on where they were. */
export function useFocusBesideSettings(isSettings: boolean): void {
  const before = useRef<FocusPlace | null>(null);
  // The last moment at which the focus is still there.
  useInsertionEffect(() => {
    if (isSettings) before.current = placeOf(document.activeElement);
  }, [isSettings]);
  useEffect(() => {
    if (isSettings || !before.current) return;
    if (document.activeElement === document.body) returnFocusTo(before.current);
    before.current = null;
  }, [isSettings]);
}
