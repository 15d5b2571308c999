import { type FocusEvent, useLayoutEffect, useRef } from 'react';
import { type FocusPlace, getFocusPlace, returnFocusTo } from './focus-place';

/** Moves the focus to a neighboring item when the focused item is removed. `items` must change with each removal. */
export function useFocusNeighborAfterRemoval(items: unknown) {
  const focused = useRef<FocusPlace>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: must run whenever an item may have been removed
  useLayoutEffect(() => {
    const place = focused.current;
    if (!place || place.element.isConnected) return;
    focused.current = null;
    if (document.activeElement === document.body) returnFocusTo(place);
  }, [items]);
  return {
    onFocus: (event: FocusEvent) => {
      focused.current = getFocusPlace(event.target);
    },
    onBlur: () => {
      focused.current = null;
    },
  };
}
