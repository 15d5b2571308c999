import { getPageAutomationEngine } from './engine';
import { findAriaLabels, getLabels } from './fields';
import type { ElementLocation } from './locate-element';
import { getShortElementDescription } from './short-text';
import type { Visibility } from './visibility';

const MAX_ATTRIBUTE_LENGTH = 120;
const MAX_SELECTOR_LENGTH = 1024;
const MAX_LABELS = 5;

const CONTROLS = 'a,button,input,select,textarea,summary,[tabindex]';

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

/** Returns the state of a native checkbox or radio button as a value of `aria-checked`. */
function checkedState(element: Element): string | null {
  if (!element.matches('input[type=checkbox],input[type=radio]')) return null;
  const { checked, indeterminate } = element as HTMLInputElement;
  return indeterminate ? 'mixed' : String(checked);
}

function attributesOf(element: Element): Record<string, string> {
  const checked = checkedState(element);
  return Object.fromEntries(
    ATTRIBUTES.flatMap((name) => {
      const value = name === 'aria-checked' && checked ? checked : element.getAttribute(name);
      return value === null ? [] : [[name, value.slice(0, MAX_ATTRIBUTE_LENGTH)]];
    }),
  );
}

interface ElementDescription {
  attributes: Record<string, string>;
  labels: string[];
  /** The texts of the elements that `aria-labelledby` refers to. */
  labelled_by: string[];
  tag: string;
  description: string;
  /** The name of the row that contains a control. Absent if the control's own texts already include it. */
  row?: string;
  enabled: boolean;
  locator_kind: 'playwright';
  locator_value: string;
  exact: true;
  /** The element's position among those that the locator matches. Absent if it is the only one. */
  index?: number;
}

/**
 * Describes an element, including the locator with which other tools find it. Returns "too-long" if the locator would
 * be too long.
 */
export function describeElementForAgent(
  element: Element,
  location: ElementLocation,
  containingRowName: string,
  visibility: Visibility,
): ElementDescription | 'too-long' {
  if (location.selector.length > MAX_SELECTOR_LENGTH) return 'too-long';
  const textOf = (each: Element) => getShortElementDescription(each, visibility);
  const isVisible = (each: Element) => visibility.visibleElement(each);
  const labels = getLabels(element).slice(0, MAX_LABELS).filter(isVisible).map(textOf);
  const description = textOf(element);
  // The row's name distinguishes controls with the same text, such as the “Delete” buttons in a table.
  const needsRowName =
    element.matches(CONTROLS) &&
    ![...labels, description].some((text) => text.includes(containingRowName));
  return {
    attributes: attributesOf(element),
    labels,
    labelled_by: findAriaLabels(element).filter(isVisible).map(textOf),
    tag: element.localName,
    description,
    ...(needsRowName && { row: containingRowName }),
    enabled: getPageAutomationEngine().elementState(element, 'enabled').matches,
    locator_kind: 'playwright',
    locator_value: location.selector,
    exact: true,
    ...(location.count > 1 && { index: location.index }),
  };
}
