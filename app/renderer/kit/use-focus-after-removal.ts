import { type FocusEvent, useLayoutEffect, useRef } from 'react';
import { createFocusRestorePoint, type FocusRestorePoint, returnFocusTo } from './focus-place';

/**
 * Moves the focus to a neighboring item when the focused item is removed. `listItems` must change with each removal.
 */
export function useFocusNeighborAfterRemoval(listItems: unknown) {
  const focused = useRef<FocusRestorePoint>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: must run whenever an item may have been removed
  useLayoutEffect(() => {
    const place = focused.current;
    if (!place || place.element.isConnected) return;
    focused.current = null;
    if (document.activeElement === document.body) returnFocusTo(place);
  }, [listItems]);
  return {
    onFocus: (event: FocusEvent) => {
      focused.current = createFocusRestorePoint(event.target);
    },
    onBlur: () => {
      focused.current = null;
    },
  };
}
