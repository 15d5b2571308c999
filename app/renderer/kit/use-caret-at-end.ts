import { type RefObject, useLayoutEffect } from 'react';

/** Whoever goes to a field that has text already writes on behind it: the browser would begin before it. */
export function useCaretAtEnd(field: RefObject<HTMLTextAreaElement | null>): void {
  useLayoutEffect(() => {
    const end = field.current?.value.length;
    if (end) field.current?.setSelectionRange(end, end);
  }, [field]);
}
