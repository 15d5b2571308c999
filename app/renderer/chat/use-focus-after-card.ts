import { useEffect } from 'react';

/** Whoever was in a card above the composer goes on in the composer once the card is gone. */
export function useFocusAfterCard(isShown: boolean, focusComposer: () => void): void {
  useEffect(() => {
    if (!isShown) return;
    return () => {
      if (document.activeElement === document.body) focusComposer();
    };
  }, [isShown, focusComposer]);
}
