import { useEffect } from 'react';

/** Focuses the composer when a card above it disappears that had the focus. */
export function useFocusAfterCard(isShown: boolean, focusComposer: () => void): void {
  useEffect(() => {
    if (!isShown) return;
    return () => {
      if (document.activeElement === document.body) focusComposer();
    };
  }, [isShown, focusComposer]);
}
