import { tryFocus } from './focus-place';

const stops = ':is(a[href], button, input, select, textarea, [tabindex="0"])';

/**
 * Moves the focus into a modal, unless it is already there. Tries input fields first, then the buttons of a
 * confirmation, starting with “Cancel”, and then all other elements.
 */
export function focusModal(modal: HTMLElement): void {
  if (modal.contains(document.activeElement)) return;
  const ranks = [':is(input, select, textarea)', `.confirm-dialog__answers ${stops}`, stops];
  const candidates = ranks.flatMap((rank) => [...modal.querySelectorAll<HTMLElement>(rank)]);
  [...candidates, modal].some(tryFocus);
}
