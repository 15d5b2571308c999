import { getRenderedChildren } from './page-tree';
import { IGNORED_ELEMENTS, type Visibility } from './visibility';

const MAX_CHARACTERS = 120;
const MAX_TEXTS = 99;

const BUTTONS: Record<string, string> = { submit: 'Submit', reset: 'Reset', button: '' };

/**
 * Returns the selected options, followed by the first ones of the list. The selected ones come first because the text
 * may be cut off.
 */
function optionsOf({ options, selectedOptions }: HTMLSelectElement): string {
  const chosen = [...selectedOptions].map(({ label }) => label).join(', ');
  const all = [...options].slice(0, MAX_TEXTS).map(({ label }) => label);
  return `Chosen: ${chosen || 'nothing'}. Options: ${all.join(', ')}`;
}

/** Images with a label. If a button contains nothing but an icon, this label is its only text. */
const PICTURES = 'img[alt],[role=img][aria-label]';
const nameOfPicture = (element: Element) => element.ariaLabel || element.getAttribute('alt');

/** Returns the visible text of an element in reading order, including text in shadow trees and slots. */
function readText(element: Element, visibility: Visibility): string {
  const stack: Node[] = [element];
  let text = '';
  let count = 0;
  for (let node = stack.pop(); node; node = stack.pop()) {
    if (text.length >= MAX_CHARACTERS || count >= MAX_TEXTS) break;
    if (node instanceof HTMLBRElement) text += ' ';
    else if (node instanceof Text) {
      if (node.data.trim()) count++;
      if (visibility.isTextVisible(node)) text = (text + node.data).replace(/\s+/g, ' ');
    } else if (node instanceof Element && !node.matches(IGNORED_ELEMENTS)) {
      const isPicture = node !== element && node.matches(PICTURES);
      if (isPicture && visibility.visibleElement(node)) text += ` ${nameOfPicture(node)} `;
      stack.push(...Array.from(getRenderedChildren(node)).reverse());
    }
  }
  return text.trim();
}

/** Returns a short text for an element, such as its label or content, but never what was typed into a text field. */
export function getShortElementDescription(element: Element, visibility: Visibility): string {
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
  return (name || own() || title).slice(0, MAX_CHARACTERS);
}
