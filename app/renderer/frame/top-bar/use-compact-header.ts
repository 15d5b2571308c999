import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { observeSize } from '../../kit';

/** What a chat's title keeps before the wide actions beside it go into a menu. */
const TITLE_WIDTH = 160;

/** They keep their size while they are folded away, so that it shows whether there is room again. */
const FOLDING = '.avatar-stack, .share-button, .publish-button';

/** Whether the chat's bar is too narrow for all that stands in it; the title takes what is left. */
export function useCompactHeader(canFold: boolean): {
  title: RefObject<HTMLElement | null>;
  isCompact: boolean;
} {
  const title = useRef<HTMLElement>(null);
  const [isTooNarrow, setIsTooNarrow] = useState(false);
  useLayoutEffect(() => {
    const element = title.current;
    if (!element || !canFold) return;
    const measure = () => {
      // Nobody sees the bar; the title alone may have been left without any width.
      if (!element.parentElement?.offsetWidth) return;
      const width = element.offsetWidth;
      let folding = 0;
      for (const action of element.parentElement?.querySelectorAll<HTMLElement>(FOLDING) ?? []) {
        folding += action.offsetWidth;
      }
      setIsTooNarrow((wasFolded) => width - (wasFolded ? folding : 0) < TITLE_WIDTH);
    };
    return observeSize([element], measure);
  }, [canFold]);
  return { title, isCompact: canFold && isTooNarrow };
}
