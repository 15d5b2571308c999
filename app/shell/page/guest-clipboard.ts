import type { CopiedContent } from '../guest-messages';
import { addWindowListenerThatRunsLast } from './last-listener';

/** Returns the content that is selected in the focused text field, or else in the page. */
function getSelectedContent(): CopiedContent {
  const field = document.activeElement;
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) {
    const text = field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
    if (text) return { text, html: '' };
  }
  const selection = document.getSelection();
  if (!selection || selection.isCollapsed) return { text: '', html: '' };
  const container = document.createElement('div');
  for (let index = 0; index < selection.rangeCount; index++) {
    container.append(selection.getRangeAt(index).cloneContents());
  }
  return { text: selection.toString(), html: container.innerHTML };
}

/**
 * The maximum length of a selection that is reported. Longer ones would block the window that receives them.
 */
const MAX_SELECTION_LENGTH = 100_000;

/**
 * Reports the text that the user selects in the page, so that the middle mouse button can paste it in other
 * programs.
 */
export function watchSelectedText(onSelected: (text: string) => void): void {
  let hasChanged = false;
  document.addEventListener('selectionchange', () => {
    hasChanged = true;
  });
  const report = () => {
    if (!hasChanged) return;
    hasChanged = false;
    const { text } = getSelectedContent();
    if (text && text.length <= MAX_SELECTION_LENGTH) onSelected(text);
  };
  for (const name of ['mouseup', 'keyup'] as const) {
    window.addEventListener(
      name,
      ({ isTrusted }) => {
        // Reports the selection a moment later, because the browser updates it only after `mouseup` or `keyup`.
        if (isTrusted) setTimeout(report);
      },
      true,
    );
  }
}

/**
 * The guest page's browser has its own clipboard. Calls the listener with the content that the page copies. Returns a
 * function that puts the user's clipboard content into the browser's clipboard, so that the page can paste it.
 */
export function syncPageClipboardWithSystem(
  onPageCopy: (copiedContent: CopiedContent) => void,
): (systemClipboardContent: CopiedContent) => void {
  let contentToPaste: CopiedContent | null = null;

  const copyContentToPaste = (event: ClipboardEvent) => {
    if (!contentToPaste) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    event.clipboardData?.setData('text/plain', contentToPaste.text);
    if (contentToPaste.html) event.clipboardData?.setData('text/html', contentToPaste.html);
  };
  const report = (event: ClipboardEvent) => {
    if (!event.isTrusted) return;
    const content = event.defaultPrevented
      ? {
          text: event.clipboardData?.getData('text/plain') ?? '',
          html: event.clipboardData?.getData('text/html') ?? '',
        }
      : getSelectedContent();
    if (content.text || content.html) onPageCopy(content);
  };

  window.addEventListener('copy', copyContentToPaste, true);
  // Canceling `beforecopy` enables `document.execCommand('copy')` even if no text is selected.
  window.addEventListener(
    'beforecopy',
    (event) => {
      if (!contentToPaste) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );
  addWindowListenerThatRunsLast('copy', report);
  addWindowListenerThatRunsLast('cut', report);

  return (content) => {
    contentToPaste = content;
    document.execCommand('copy');
    contentToPaste = null;
  };
}
