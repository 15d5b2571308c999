import { useEffect } from 'react';

const CONTROLS =
  'a, button, input, textarea, select, [contenteditable], [role="group"], [role="menu"]';

/**
 * Clears the text selection when the user clicks on an empty area. Clicks on buttons and other controls keep the
 * selection, because they may use the selected text.
 */
export function useClearTextSelectionOnClick(): void {
  useEffect(() => {
    const clearSelection = ({ button, target }: MouseEvent) => {
      const isOutsideText =
        button === 0 &&
        target instanceof Element &&
        !target.closest(CONTROLS) &&
        getComputedStyle(target).userSelect === 'none';
      if (isOutsideText) document.getSelection()?.removeAllRanges();
    };
    document.addEventListener('mousedown', clearSelection);
    return () => document.removeEventListener('mousedown', clearSelection);
  }, []);
}
