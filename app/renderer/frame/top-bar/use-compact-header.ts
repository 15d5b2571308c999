import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { observeSize } from '../../kit';

/** What a chat's title keeps before the wide actions beside it go into a menu. */
const TITLE_WIDTH = 160;

/** Whether the chat's bar is too narrow for all that stands in it; the title takes what is left. */
export function useCompactHeader(canFold: boolean): {
  title: RefObject<HTMLElement | null>;
  isCompact: boolean;
} {
  const title = useRef<HTMLElement>(null);
  const [isTooNarrow, setIsTooNarrow] = useState(false);
  /** What all else takes while nothing is folded away: it shows whether there is room again. */
  const others = useRef(0);
  useLayoutEffect(() => {
    const element = title.current;
    if (!element || !canFold) return;
    const measure = () => {
      const whole = element.parentElement?.offsetWidth;
      // Nobody sees the bar; the title alone may have been left without any width.
      if (!whole) return;
      const rest = whole - element.offsetWidth;
      setIsTooNarrow((wasFolded) => {
        if (!wasFolded) others.current = rest;
        return whole - others.current < TITLE_WIDTH;
      });
    };
    return observeSize([element], measure);
  }, [canFold]);
  return { title, isCompact: canFold && isTooNarrow };
}
