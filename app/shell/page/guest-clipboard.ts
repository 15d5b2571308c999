import type { CopiedContent } from '../guest-frames';
import { listenLast } from './last-listener';

function selectedContent(): CopiedContent {
  const field = document.activeElement;
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) {
    const text = field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
    if (text) return { text, html: '' };
  }
  const selection = document.getSelection();
  if (!selection || selection.isCollapsed) return { text: '', html: '' };
  const holder = document.createElement('div');
  for (let index = 0; index < selection.rangeCount; index++) {
    holder.append(selection.getRangeAt(index).cloneContents());
  }
  return { text: selection.toString(), html: holder.innerHTML };
}

/** More would keep the window busy that is told of it. */
const LONGEST_MARKED = 100_000;

/** Tells what the user has marked: everywhere the middle button pastes it. */
export function watchMarked(onMarked: (text: string) => void): void {
  let isNew = false;
  document.addEventListener('selectionchange', () => {
    isNew = true;
  });
  const tell = () => {
    const { text } = isNew ? selectedContent() : { text: '' };
    isNew = false;
    if (text && text.length <= LONGEST_MARKED) onMarked(text);
  };
  for (const name of ['mouseup', 'keyup'] as const) {
    // The change itself is told a little later.
    window.addEventListener(name, ({ isTrusted }) => isTrusted && setTimeout(tell), true);
  }
}

/**
 * The guest's browser has a clipboard of its own. What the page copies is told, so that it reaches
 * the user's; the answer puts the user's content into the page's before a paste.
 */
export function watchClipboard(
  onCopied: (content: CopiedContent) => void,
): (content: CopiedContent) => void {
  let filling: CopiedContent | null = null;

  const fill = (event: ClipboardEvent) => {
    if (!filling) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    event.clipboardData?.setData('text/plain', filling.text);
    if (filling.html) event.clipboardData?.setData('text/html', filling.html);
  };
  const tell = (event: ClipboardEvent) => {
    if (!event.isTrusted) return;
    const content = event.defaultPrevented
      ? {
          text: event.clipboardData?.getData('text/plain') ?? '',
          html: event.clipboardData?.getData('text/html') ?? '',
        }
      : selectedContent();
    if (content.text || content.html) onCopied(content);
  };

  window.addEventListener('copy', fill, true);
  // Without a selection the command works only when somebody takes this event.
  window.addEventListener(
    'beforecopy',
    (event) => {
      if (!filling) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );
  listenLast('copy', tell);
  listenLast('cut', tell);

  return (content) => {
    filling = content;
    document.execCommand('copy');
    filling = null;
  };
}
