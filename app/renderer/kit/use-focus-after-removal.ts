import { type FocusEvent, useLayoutEffect, useRef } from 'react';
import { type FocusPlace, getFocusPlace, returnFocusTo } from './focus-place';

/**
 * When the focused item is removed from a list, moves the focus to a neighboring item. `items` must change with the
 * list.
 */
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
