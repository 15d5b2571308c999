import { childrenOf } from './page-tree';
import { UNREAD, type Visibility } from './visibility';

const MOST_CHARACTERS = 120;
const MOST_TEXTS = 99;

const BUTTONS: Record<string, string> = { submit: 'Submit', reset: 'Reset', button: '' };

/** The chosen ones first: a list of all countries is long. */
function optionsOf({ options, selectedOptions }: HTMLSelectElement): string {
  const chosen = [...selectedOptions].map(({ label }) => label).join(', ');
  const all = [...options].slice(0, MOST_TEXTS).map(({ label }) => label);
  return `Chosen: ${chosen || 'nothing'}. Options: ${all.join(', ')}`;
}

/** Many buttons hold nothing but an icon. */
const PICTURES = 'img[alt],[role=img][aria-label]';
const nameOfPicture = (element: Element) => element.ariaLabel || element.getAttribute('alt');

/** In the order in which it is read, also where a part of it comes from elsewhere. */
function readText(element: Element, visibility: Visibility): string {
  const stack: Node[] = [element];
  let text = '';
  let count = 0;
  for (let node = stack.pop(); node; node = stack.pop()) {
    if (text.length >= MOST_CHARACTERS || count >= MOST_TEXTS) break;
    if (node instanceof HTMLBRElement) text += ' ';
    else if (node instanceof Text) {
      if (node.data.trim()) count++;
      if (visibility.visibleText(node)) text = (text + node.data).replace(/\s+/g, ' ');
    } else if (node instanceof Element && !node.matches(UNREAD)) {
      const isPicture = node !== element && node.matches(PICTURES);
      if (isPicture && visibility.visibleElement(node)) text += ` ${nameOfPicture(node)} `;
      stack.push(...Array.from(childrenOf(node)).reverse());
    }
  }
  return text.trim();
}

/** What an element says, in a few words; never what the user has typed into it. */
export function shortText(element: Element, visibility: Visibility): string {
  const name = element.getAttribute('aria-label') || element.getAttribute('placeholder');
  const title = element.getAttribute('title') ?? '';
  const own = () => {
    if (element instanceof HTMLSelectElement) return optionsOf(element);
    if (element instanceof HTMLInputElement) {
      const { type, value } = element;
      return type in BUTTONS ? value || BUTTONS[type] : '';
    }
    return element instanceof HTMLTextAreaElement ? '' : readText(element, visibility);
  };
  return (name || own() || title).slice(0, MOST_CHARACTERS);
}
