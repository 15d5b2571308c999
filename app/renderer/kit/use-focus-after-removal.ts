import { type FocusEvent, useLayoutEffect, useRef } from 'react';
import { type FocusPlace, placeOf, returnFocusTo } from './focus-place';

/** What is removed by keyboard from among `items` leaves the focus to what stands in its place. */
export function useFocusAfterRemoval(items: unknown) {
  const focused = useRef<FocusPlace>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: one of them may have gone
  useLayoutEffect(() => {
    if (!focused.current || focused.current.element.isConnected) return;
    returnFocusTo(focused.current);
  }, [items]);
  return {
    onFocus: (event: FocusEvent) => {
      focused.current = placeOf(event.target);
    },
    onBlur: () => {
      focused.current = null;
    },
  };
}
