import { type FocusEvent, type RefObject, useEffect, useRef } from 'react';

/** What disappears above the composer while somebody is in it, as by their press, leads them to the text. */
export function useFocusAfterPress(
  controls: RefObject<HTMLElement | null>,
  focusComposer: () => void,
) {
  const focused = useRef<Element | null>(null);
  useEffect(() => {
    if (!controls.current) return;
    const removals = new MutationObserver(() => {
      if (!focused.current || focused.current.isConnected) return;
      focused.current = null;
      if (document.activeElement === document.body) focusComposer();
    });
    removals.observe(controls.current, { childList: true, subtree: true });
    return () => removals.disconnect();
  }, [controls, focusComposer]);
  return {
    onFocus({ target }: FocusEvent) {
      // The composer leads its user by itself.
      focused.current = target.closest('.u-chat-input') ? null : target;
    },
    // It is not called for what is removed.
    onBlur() {
      focused.current = null;
    },
  };
}
