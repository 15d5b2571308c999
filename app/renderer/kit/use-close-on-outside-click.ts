import { useEffect } from 'react';
import { anyTextField } from './menu-focus';
import { useLatestCallback } from './use-latest-callback';
import { isTopmostOverlay } from './use-overlay-focus';

const REST_OF_PRESS = ['mousedown', 'pointerup', 'pointercancel', 'mouseup', 'click'];

/**
 * Closes a menu or dialog when the user clicks outside it. The click has no other effect, unless it is in a text field.
 * Ignores clicks on the button `anchor`, because this button already opens and closes the menu.
 */
export function useCloseOnOutsideClick(
  surface: HTMLElement | null,
  open: boolean,
  close: () => void,
  anchor?: HTMLElement,
) {
  const closeSurface = useLatestCallback(close);
  useEffect(() => {
    if (!open || !surface) return;
    const onPress = (press: PointerEvent) => {
      const target = press.target as Element;
      if (press.button !== 0 || !isTopmostOverlay(surface) || target.closest(anyTextField)) return;
      if (surface.contains(target) || anchor?.contains(target)) return;
      const restOfPress = new AbortController();
      const ignoreEvent = (event: Event) => {
        event.preventDefault();
        event.stopImmediatePropagation();
        // Keeps ignoring this press until its `click` event has been handled, which comes after `pointerup`.
        if (/^pointer(?:up|cancel)$/.test(event.type)) setTimeout(() => restOfPress.abort());
      };
      for (const type of REST_OF_PRESS) {
        window.addEventListener(type, ignoreEvent, { capture: true, signal: restOfPress.signal });
      }
      ignoreEvent(press);
      closeSurface();
    };
    window.addEventListener('pointerdown', onPress, true);
    return () => window.removeEventListener('pointerdown', onPress, true);
  }, [open, surface, closeSurface, anchor]);
}
