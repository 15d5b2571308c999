/*
 * Measures two elements before the browser paints and again whenever `observeSize` reports a
 * change, and rerenders only if the answer differs.
 */
import { type RefObject, useLayoutEffect, useState } from 'react';
import { observeSize } from '../../kit';

/** Returns whether the content is taller than its container. */
export function useVerticalOverflow(
  container: RefObject<HTMLElement | null>,
  content: RefObject<HTMLElement | null>,
): boolean {
  const [isOverflowing, setIsOverflowing] = useState(false);
  useLayoutEffect(() => {
    const [outer, inner] = [container.current, content.current];
    if (!outer || !inner) return;
    // Both heights are rounded to whole pixels, so one pixel of excess is tolerated: in a
    // container of 300, content of 301 fits and 302 overflows.
    const compare = () => setIsOverflowing(inner.offsetHeight > outer.clientHeight + 1);
    compare();
    return observeSize([outer, inner], compare);
  }, [container, content]);
  return isOverflowing;
}
