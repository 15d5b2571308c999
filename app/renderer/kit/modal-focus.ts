import { useEffect } from 'react';

const stops =
  ':is(a[href], button, input, select, textarea, [tabindex="0"]):not(:disabled, [inert] *)';
const fields = ':is(input, select, textarea):not(:disabled)';

const topmostModal = () =>
  [...document.querySelectorAll<HTMLElement>('[data-state="open"] > .app-modal')].at(-1);

/** The first field, else the answer that changes nothing, else whatever comes first. */
function firstStop(modal: HTMLElement): HTMLElement | null {
  return (
    modal.querySelector<HTMLElement>(fields) ??
    modal.querySelector<HTMLElement>(`.confirm-dialog__answers ${stops}`) ??
    modal.querySelector<HTMLElement>(stops)
  );
}

/**
 * For whoever opens an `AppModal` or a `ConfirmDialog`, which leave the focus alone: moves it in,
 * keeps Tab inside, and gives it back where it came from. Not while the window is in the
 * background.
 */
export function useModalFocus(open: boolean): void {
  useEffect(() => {
    if (!open) return;
    const modal = topmostModal();
    const cameFrom = document.activeElement;
    if (!modal) return;
    if (document.hasFocus()) firstStop(modal)?.focus();

    const keepInside = (event: KeyboardEvent) => {
      if (event.key !== 'Tab' || event.defaultPrevented || modal !== topmostModal()) return;
      const order = [...modal.querySelectorAll<HTMLElement>(stops)];
      const edge = event.shiftKey ? order[0] : order.at(-1);
      const inside = modal.contains(document.activeElement);
      if (inside && document.activeElement !== edge) return;
      event.preventDefault();
      (event.shiftKey ? order.at(-1) : order[0])?.focus();
    };
    document.addEventListener('keydown', keepInside);
    return () => {
      document.removeEventListener('keydown', keepInside);
      if (document.hasFocus() && cameFrom instanceof HTMLElement) cameFrom.focus();
    };
  }, [open]);
}
