import { useEffect } from 'react';

/** Focuses the composer when a card above it disappears while the focus is in the card. */
export function useFocusComposerAfterCardCloses(
  isCardAboveComposerShown: boolean,
  focusComposer: () => void,
): void {
  useEffect(() => {
    if (!isCardAboveComposerShown) return;
    return () => {
      if (document.activeElement === document.body) focusComposer();
    };
  }, [isCardAboveComposerShown, focusComposer]);
}
