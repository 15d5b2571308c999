import type { PasteRequest } from '../../contract/page-tools';
import { mayChange } from './authorised';

function focusedElement(): Element | null {
  let focused = document.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  return focused;
}

/** Some forms look at a field only when it is left, and keep their button disabled until then. */
export function leaveField(): void {
  const focused = focusedElement();
  if (focused instanceof HTMLElement) focused.blur();
}

/** False where the page takes no pasted text: editors of code indent and complete what is typed. */
export function pasteText({ text, token }: PasteRequest): boolean {
  if (!mayChange(token)) return false;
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
