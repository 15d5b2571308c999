import { type RefObject, type UIEvent, useLayoutEffect, useRef } from 'react';

/** Whoever reads the end of a text sees it grow. The tolerance is in pixels. */
export function useFollowedEnd(
  scroller: RefObject<HTMLElement | null>,
  text: unknown,
  tolerance: number,
): (event: UIEvent<HTMLElement>) => void {
  const isAtEnd = useRef(true);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text has another end
  useLayoutEffect(() => {
    const element = scroller.current;
    if (element && isAtEnd.current) element.scrollTop = element.scrollHeight;
  }, [scroller, text]);
  return ({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
    isAtEnd.current = scrollHeight - clientHeight - scrollTop < tolerance;
  };
}
