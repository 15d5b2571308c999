import { useEffect } from 'react';

const CONTROLS =
  'a, button, input, textarea, select, [contenteditable], [role="group"], [role="menu"]';

/**
 * Where nothing can be marked, the browser keeps what is marked elsewhere when one clicks there. A
 * click on a control leaves it, since the control may be about it.
 */
export function useSelectionEnd(): void {
  useEffect(() => {
    const end = ({ button, target }: MouseEvent) => {
      const isBeside =
        button === 0 &&
        target instanceof Element &&
        !target.closest(CONTROLS) &&
        getComputedStyle(target).userSelect === 'none';
      if (isBeside) document.getSelection()?.removeAllRanges();
    };
    document.addEventListener('mousedown', end);
    return () => document.removeEventListener('mousedown', end);
  }, []);
}
