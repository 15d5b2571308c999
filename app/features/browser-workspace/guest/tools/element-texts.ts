import { findAriaLabels, getLabels } from './fields';
import { getRenderedChildren } from './page-tree';
import { IGNORED_ELEMENTS } from './visibility';

const MAX_LENGTH = 120;
const MAX_TEXTS = 60;
/** Matches the elements whose content users can change. */
const FILLED_IN =
  'input:not([type=submit],[type=button],[type=reset],[type=image]),select,textarea,[contenteditable]:not([contenteditable=false])';

const tidy = (text: string | null | undefined): string =>
  (text ?? '')
    .slice(0, 4 * MAX_LENGTH)
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, MAX_LENGTH);

/** Returns the children of an element in reading order, with adjacent text nodes as a single string. */
function contentOf(element: Element): (Element | string)[] {
  const content: (Element | string)[] = [];
  for (const child of Array.from(getRenderedChildren(element))) {
    if (child instanceof Element) content.push(child);
    if (!(child instanceof Text)) continue;
    const last = content.at(-1);
    if (typeof last === 'string') content[content.length - 1] = last + child.data;
    else content.push(child.data);
  }
  return content;
}

/**
 * Returns the distinct texts in an element, including hidden ones. Leaves out form fields, because their labels can
 * change when the user uses them.
 */
export function collectDistinctTexts(
  root: Element,
  skippedElements: ReadonlySet<Element> = new Set(),
): string[] {
  const texts: string[] = [];
  const stack: (Element | string)[] = [root];
  for (let part = stack.pop(); part !== undefined; part = stack.pop()) {
    if (texts.length >= MAX_TEXTS) break;
    if (typeof part === 'string') {
      const text = tidy(part);
      if (text) texts.push(text);
    } else if (skippedElements.has(part)) {
      // Adds one empty text for each run of skipped elements, so that callers can tell which texts were adjacent.
      if (texts.at(-1) !== '') texts.push('');
    } else if (!part.matches(IGNORED_ELEMENTS) && !part.matches(FILLED_IN)) {
      const alt = part.matches('img,[role=img]') && (part.getAttribute('alt') || part.ariaLabel);
      if (alt) texts.push(tidy(alt));
      stack.push(...contentOf(part).reverse());
    }
  }
  // Removes duplicates, but keeps all empty texts.
  return texts.filter((text, index) => !text || texts.indexOf(text) === index);
}

/** Returns a field's label without the text of the field itself, which may be inside the label. */
function labelOf(field: Element): string {
  const text = getLabels(field)[0]?.textContent ?? '';
  return tidy(field.textContent ? text.replace(field.textContent, ' ') : text);
}

/** Returns the text of the elements that `aria-labelledby` refers to. */
const labelledBy = (element: Element) =>
  tidy(
    findAriaLabels(element)
      .filter((each) => each !== element)
      .map(({ ariaLabel, textContent }) => ariaLabel || textContent)
      .join(' '),
  );

/** Returns the name that `aria-label` or `aria-labelledby` gives to an element. */
export const readAriaName = (element: Element): string =>
  tidy(element.getAttribute('aria-label')) || labelledBy(element);

/** Returns the text of a button or the name of a field, but never a field's value. */
export function readElementName(element: Element): string {
  const attribute = (name: string) => tidy(element.getAttribute(name));
  const name = readAriaName(element);
  if (name) return name;
  if (element.matches(FILLED_IN)) {
    return attribute('placeholder') || attribute('name') || labelOf(element);
  }
  const { firstChild: first, shadowRoot } = element;
  const isPlain = first instanceof Text && !first.nextSibling && !shadowRoot;
  const written = () => tidy(isPlain ? first.data : collectDistinctTexts(element).join(' '));
  // Only `<input>` buttons display their `value` attribute. Other buttons just send it to the server.
  return (element.localName === 'input' && attribute('value')) || written() || attribute('title');
}

/** Replaces numbers that often change, as in "12 s ago", but not dates and times such as "4 May" and "2 pm". */
export const withoutSmallNumbers = (text: string) =>
  text.replace(/(?<![\d.,:#-])\d{1,2}(?= \p{Ll}|\)$)(?! [ap]\.?m\b| \p{L}+ \d{4})/gmu, '#');

/** Replaces percentages, durations and amounts of data, as in "57 %" and "1.5 GB", but not times of day. */
export const withoutUnits = (text: string) =>
  text.replace(
    /(?<![\p{L}\d.,:#-])[+−-]?\d+([.,]\d+)* ?(%|(ms|s|min|h|[kKMGT]i?B)(?![\p{L}\d]))/gu,
    '#',
  );

export const withoutMeasurements = (text: string) => withoutSmallNumbers(withoutUnits(text));
