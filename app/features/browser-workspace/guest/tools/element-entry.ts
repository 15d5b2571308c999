/*
 * Turns one element and its already computed locator into a plain record of attributes, labels,
 * state and selector. The caller supplies the row text and the `Visibility` object, which decides
 * which labels count and is also passed on for shortening each text. Nothing is read from the
 * element if the selector is too long, so callers must handle the string result before using any
 * field.
 */
import { engine } from './engine';
import { labelsOf, namingElements } from './fields';
import type { Located } from './locate-element';
import { shortText } from './short-text';
import type { Visibility } from './visibility';

const LONGEST_ATTRIBUTE = 120;
const LONGEST_SELECTOR = 1024;
const MOST_LABELS = 5;

const USED = 'a,button,input,select,textarea,summary,[tabindex]';

const ATTRIBUTES = [
  'role',
  'type',
  'alt',
  'autocomplete',
  'required',
  'aria-required',
  'aria-label',
  'aria-labelledby',
  'aria-describedby',
  'aria-level',
  'aria-live',
  'aria-atomic',
  'aria-relevant',
  'aria-invalid',
  'aria-expanded',
  'aria-checked',
  'contenteditable',
];

/** As elements of a page's own making say it. */
function checkedState(element: Element): string | null {
  if (!element.matches('input[type=checkbox],input[type=radio]')) return null;
  const { checked, indeterminate } = element as HTMLInputElement;
  // `indeterminate` is independent of `checked`, so it has to be tested first.
  return indeterminate ? 'mixed' : String(checked);
}

function attributesOf(element: Element): Record<string, string> {
  const checked = checkedState(element);
  return Object.fromEntries(
    ATTRIBUTES.flatMap((name) => {
      // An unticked native box gives the string "false", which is truthy, so its real state still
      // wins over an `aria-checked` attribute.
      const value = name === 'aria-checked' && checked ? checked : element.getAttribute(name);
      // Only absent attributes are dropped; a bare `required` stays as an empty string.
      return value === null ? [] : [[name, value.slice(0, LONGEST_ATTRIBUTE)]];
    }),
  );
}

/** An element with the locator that other tools take; "too-long" when that would be one too long. */
export function elementEntry(
  element: Element,
  located: Located,
  row: string,
  visibility: Visibility,
) {
  // A selector can't be shortened like an attribute, because a cut one could match other elements
  // or be invalid.
  if (located.selector.length > LONGEST_SELECTOR) return 'too-long';
  const textOf = (each: Element) => shortText(each, visibility);
  const isVisible = (each: Element) => visibility.visibleElement(each);
  // The limit applies before the visibility check: with six labels of which the first is hidden,
  // four are returned.
  const labels = labelsOf(element).slice(0, MOST_LABELS).filter(isVisible).map(textOf);
  const description = textOf(element);
  // An empty `row` is included in every text, so it is left out of the result too.
  const isUseless =
    !element.matches(USED) || [...labels, description].some((text) => text.includes(row));
  return {
    attributes: attributesOf(element),
    labels,
    labelled_by: namingElements(element).filter(isVisible).map(textOf),
    tag: element.localName,
    description,
    ...(!isUseless && { row }),
    enabled: engine().elementState(element, 'enabled').matches,
    locator_kind: 'playwright',
    locator_value: located.selector,
    exact: true,
    ...(located.count > 1 && { index: located.index }),
  };
}
