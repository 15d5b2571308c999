import { takesFocus } from './focus-place';

const stops = ':is(a[href], button, input, select, textarea, [tabindex="0"])';

/**
 * Moves the focus into a modal unless it is there: to the first field, else the answer that changes
 * nothing, else whatever comes first.
 */
export function enterModal(modal: HTMLElement): void {
  if (modal.contains(document.activeElement)) return;
  const ranks = [':is(input, select, textarea)', `.confirm-dialog__answers ${stops}`, stops];
  const candidates = ranks.flatMap((rank) => [...modal.querySelectorAll<HTMLElement>(rank)]);
  [...candidates, modal].some(takesFocus);
}
