import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { observeSize } from '../../kit';

/** The minimum width of a chat's title. Below it, the wide buttons next to the title are replaced by a menu. */
const TITLE_WIDTH = 160;

/**
 * Returns whether the bar above a chat is too narrow for all its buttons. `title` must be attached to the title's
 * element, which fills the space that the buttons leave.
 */
export function useCompactHeader(canCompact: boolean): {
  title: RefObject<HTMLElement | null>;
  isCompact: boolean;
} {
  const title = useRef<HTMLElement>(null);
  const [isTooNarrow, setIsTooNarrow] = useState(false);
  const wasTooNarrow = useRef(false);
  /** The width of all buttons, measured while they were visible. It is used to determine when they fit again. */
  const buttonsWidth = useRef(0);
  useLayoutEffect(() => {
    const element = title.current;
    if (!element || !canCompact) return;
    const measure = () => {
      const barWidth = element.parentElement?.offsetWidth;
      // Ignores a hidden bar, which has no width.
      if (!barWidth) return;
      if (!wasTooNarrow.current) buttonsWidth.current = barWidth - element.offsetWidth;
      wasTooNarrow.current = barWidth - buttonsWidth.current < TITLE_WIDTH;
      setIsTooNarrow(wasTooNarrow.current);
    };
    return observeSize([element], measure);
  }, [canCompact]);
  return { title, isCompact: canCompact && isTooNarrow };
}
