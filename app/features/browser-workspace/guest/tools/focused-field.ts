import type { PasteRequest } from '../../contract/page-tools';
import { isToolCallAllowedToEditPage } from './page-changes';

function focusedElement(): Element | null {
  let focused = document.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  return focused;
}

/**
 * Removes the focus from the current field. Some forms validate a field only then, and keep their button disabled until
 * it is valid.
 */
export function blurFocusedField(): void {
  const focused = focusedElement();
  if (focused instanceof HTMLElement) focused.blur();
}

/**
 * Pastes text into the focused field, because code editors would indent and complete typed text. Returns false if the
 * page doesn't handle the event.
 */
export function pasteIntoFocusedField({ text, token }: PasteRequest): boolean {
  if (!isToolCallAllowedToEditPage(token)) return false;
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  const event = new ClipboardEvent('paste', {
    clipboardData,
    bubbles: true,
    cancelable: true,
    composed: true,
  });
  return focusedElement()?.dispatchEvent(event) === false;
}
