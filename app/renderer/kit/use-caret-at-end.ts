import { type RefObject, useLayoutEffect } from 'react';

/**
 * Places the cursor at the end of a field that already contains text. By default, the browser would place it at the
 * start.
 */
export function useCaretAtEnd(field: RefObject<HTMLTextAreaElement | null>): void {
  useLayoutEffect(() => {
    const end = field.current?.value.length;
    if (end) field.current?.setSelectionRange(end, end);
  }, [field]);
}
