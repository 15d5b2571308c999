import { UNREAD, type Visibility } from './visibility';

const MOST_CHARACTERS = 120;
const MOST_TEXTS = 99;

/** What an element says, in a few words; never what the user has typed into it. */
export function shortText(element: Element, visibility: Visibility): string {
  const name = element.getAttribute('aria-label') || element.getAttribute('placeholder');
  if (name) return name.slice(0, MOST_CHARACTERS);
  if (element.matches('input,textarea')) return '';
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  let text = '';
  for (let count = 0; count < MOST_TEXTS && text.length < MOST_CHARACTERS; count++) {
    const node = walker.nextNode() as Text | null;
    if (!node) break;
    const isUnread = node.parentElement?.closest(`textarea,${UNREAD}`);
    if (isUnread || !visibility.visibleText(node)) continue;
    text += node.data.slice(0, MOST_CHARACTERS - text.length);
  }
  return text;
}
