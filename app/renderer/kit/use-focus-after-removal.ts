import { type FocusEvent, useLayoutEffect, useRef } from 'react';
import { type FocusPlace, placeOf, returnFocusTo } from './focus-place';

/** What is removed by keyboard from among `items` leaves the focus to what stands in its place. */
export function useFocusAfterRemoval(items: unknown) {
  const focused = useRef<FocusPlace>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: one of them may have gone
  useLayoutEffect(() => {
    const place = focused.current;
    if (!place || place.element.isConnected) return;
    focused.current = null;
    if (document.activeElement === document.body) returnFocusTo(place);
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
