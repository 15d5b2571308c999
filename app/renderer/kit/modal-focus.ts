const stops = ':is(a[href], button, input, select, textarea, [tabindex="0"]):not(:disabled)';
const fields = ':is(input, select, textarea):not(:disabled)';

/**
 * Moves the focus into a modal unless it is there: to the first field, else the answer that changes
 * nothing, else whatever comes first.
 */
export function enterModal(modal: HTMLElement): void {
  if (modal.contains(document.activeElement)) return;
  const first =
    modal.querySelector<HTMLElement>(fields) ??
    modal.querySelector<HTMLElement>(`.confirm-dialog__answers ${stops}`) ??
    modal.querySelector<HTMLElement>(stops) ??
    modal;
  first.focus();
}
