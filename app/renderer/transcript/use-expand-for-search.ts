import { type RefObject, useEffect, useEffectEvent } from 'react';
import { flushSync } from 'react-dom';

/** Calls `expand` before “Find in chat” scrolls to a match in the element, which may be collapsed. */
export function useExpandForSearch(
  ref: RefObject<HTMLElement | null>,
  expand: (() => void) | undefined,
): void {
  const onBeforeMatch = useEffectEvent(() => flushSync(() => expand?.()));
  useEffect(() => {
    const element = ref.current;
    const listener = () => onBeforeMatch();
    element?.addEventListener('beforematch', listener);
    return () => element?.removeEventListener('beforematch', listener);
  }, [ref]);
}
