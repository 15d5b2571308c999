import { type RefObject, type UIEvent, useLayoutEffect, useRef } from 'react';

/**
 * Scrolls to the end of a text when the text changes, if the user had already scrolled to the end. Returns the handler
 * for scroll events.
 */
export function useKeepScrolledToEnd(
  scrollContainer: RefObject<HTMLElement | null>,
  text: unknown,
  tolerancePx: number,
): (event: UIEvent<HTMLElement>) => void {
  const isAtEnd = useRef(true);
  // biome-ignore lint/correctness/useExhaustiveDependencies: must scroll again whenever `text` changes
  useLayoutEffect(() => {
    const element = scrollContainer.current;
    if (element && isAtEnd.current) element.scrollTop = element.scrollHeight;
  }, [scrollContainer, text]);
  return ({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
    isAtEnd.current = scrollHeight - clientHeight - scrollTop < tolerancePx;
  };
}
