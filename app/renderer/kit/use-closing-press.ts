import { useEffect } from 'react';
import { anyTextField } from './menu-focus';
import { useLatest } from './use-latest';
import { isOnTop } from './use-surface';

const REST_OF_PRESS = ['mousedown', 'pointerup', 'pointercancel', 'mouseup', 'click'];

/**
 * The press beside an open surface closes it, and reaches nothing that lies below. Only whoever goes
 * into a text writes there at once. `anchor` opens and closes the surface by itself.
 */
export function useClosingPress(
  surface: HTMLElement | null,
  open: boolean,
  close: () => void,
  anchor?: HTMLElement,
) {
  const latest = useLatest(close);
  useEffect(() => {
    if (!open || !surface) return;
    const onPress = (press: PointerEvent) => {
      const target = press.target as Element;
      if (press.button !== 0 || !isOnTop(surface) || target.closest(anyTextField)) return;
      if (surface.contains(target) || anchor?.contains(target)) return;
      const rest = new AbortController();
      const keep = (event: Event) => {
        event.preventDefault();
        event.stopImmediatePropagation();
        // The click comes at once. Where none does, as after a drag, the next one is another press.
        if (/^pointer(?:up|cancel)$/.test(event.type)) setTimeout(() => rest.abort());
      };
      for (const type of REST_OF_PRESS) {
        window.addEventListener(type, keep, { capture: true, signal: rest.signal });
      }
      keep(press);
      latest()();
    };
    window.addEventListener('pointerdown', onPress, true);
    return () => window.removeEventListener('pointerdown', onPress, true);
  }, [open, surface, latest, anchor]);
}
