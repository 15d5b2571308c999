import { labelsOf, namingElements } from './fields';
import { childrenOf } from './page-tree';
import { UNREAD } from './visibility';

const LONGEST = 120;
const MOST_TEXTS = 60;
/** What stands in these is the user's, and changes. */
const FILLED_IN =
  'input:not([type=submit],[type=button],[type=reset],[type=image]),select,textarea,[contenteditable]:not([contenteditable=false])';

/** Begins what a field is called: it stays while a form says this or that of what was filled in. */
export const FIELD = 'Field: ';

const tidy = (text: string | null | undefined): string =>
  (text ?? '')
    .slice(0, 4 * LONGEST)
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, LONGEST);

/** What is written in parts of a page, a text for each element; also what can't be seen right now. */
export function writtenTexts(parts: readonly Node[], without: ReadonlySet<Node>): string[] {
  const texts: string[] = [];
  const stack = [...parts].reverse();
  for (let node = stack.pop(); node && texts.length < MOST_TEXTS; node = stack.pop()) {
    if (without.has(node)) continue;
    if (node instanceof Text) texts.push(tidy(node.data));
    if (!(node instanceof Element) || node.matches(UNREAD)) continue;
    if (node.matches(FILLED_IN)) {
      const name = wordsOf(node);
      texts.push(name && FIELD + name);
      continue;
    }
    if (node.matches('img,[role=img]'))
      texts.push(tidy(node.getAttribute('alt') || node.ariaLabel));
    const children = Array.from(childrenOf(node));
    texts.push(tidy(children.map((each) => (each instanceof Text ? each.data : ' ')).join('')));
    stack.push(...children.filter((each) => each instanceof Element).reverse());
  }
  return [...new Set(texts.filter(Boolean))];
}

/** Without the field, which may stand in it. */
function labelOf(field: Element): string {
  const text = labelsOf(field)[0]?.textContent ?? '';
  return tidy(field.textContent ? text.replace(field.textContent, ' ') : text);
}

/** What a button says, or what a field is called; never what was filled in. */
export function wordsOf(element: Element): string {
  const attribute = (name: string) => tidy(element.getAttribute(name));
  if (element.matches(FILLED_IN)) {
    const naming = namingElements(element).filter((each) => each !== element);
    const names = naming.map(({ textContent }) => textContent);
    return (
      attribute('aria-label') ||
      tidy(names.join(' ')) ||
      attribute('placeholder') ||
      attribute('name') ||
      labelOf(element)
    );
  }
  const { firstChild: first, shadowRoot } = element;
  const isPlain = first instanceof Text && !first.nextSibling && !shadowRoot;
  const texts = () => writtenTexts([element], new Set()).filter((text) => !text.startsWith(FIELD));
  const written = () => tidy(isPlain ? first.data : texts().join(' '));
  return attribute('aria-label') || attribute('value') || written() || attribute('title');
}
