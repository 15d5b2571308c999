import { type FocusEvent, type RefObject, useEffect, useRef } from 'react';

/** Focuses the composer when the focused element above it disappears, for example because the user has clicked it. */
export function useFocusComposerWhenFocusedControlDisappears(
  controlsAboveComposer: RefObject<HTMLElement | null>,
  focusComposer: () => void,
) {
  const focused = useRef<Element | null>(null);
  useEffect(() => {
    if (!controlsAboveComposer.current) return;
    const removals = new MutationObserver(() => {
      if (!focused.current || focused.current.isConnected) return;
      focused.current = null;
      if (document.activeElement === document.body) focusComposer();
    });
    removals.observe(controlsAboveComposer.current, { childList: true, subtree: true });
    return () => removals.disconnect();
  }, [controlsAboveComposer, focusComposer]);
  return {
    onFocus({ target }: FocusEvent) {
      focused.current = target.closest('.u-chat-input') ? null : target;
    },
    // React doesn't call this when the focused element is removed, so that case is handled separately.
    onBlur() {
      focused.current = null;
    },
  };
}
