/** Reads the words in text fields. Some rows differ only in these words, as in a shopping list that can be edited. */
import { isDateTimeColorOrRangeInput, isEditable } from './fields';
import { findElementsByTag } from './page-tree';

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/** The texts that tools have typed into fields, and what the fields contained before. */
const typedTexts = new WeakMap<Element, { former: string; text: string }>();

/** Custom select boxes are left out, because their text also changes when an option is clicked. */
const isTextField = (field: Element) =>
  isEditable(field) &&
  !isDateTimeColorOrRangeInput(field) &&
  !field.matches('[type=password],[role=combobox]');

/** Returns a field's text. If a tool has typed this text, returns the former one, so that it doesn't count as a change. */
function readText(field: Field): string {
  const typed = typedTexts.get(field);
  return typed?.text === field.value ? typed.former : field.value;
}

/** Returns the texts of all text fields in an element, without those that have no letters. */
export function readEnteredWords(element: Element): string[] {
  const fields =
    element instanceof HTMLInputElement ? [element] : findElementsByTag('input', element);
  return (fields as HTMLInputElement[])
    .filter(isTextField)
    .map((field) => readText(field).trim().toLowerCase())
    .filter((text) => /\p{L}/u.test(text));
}

const hasValue = (element: Element): element is Field =>
  element.localName === 'select' ||
  (element.matches('input:not([type=password]),textarea') && isEditable(element));

/** Returns the values of all fields in an element, including numbers and dates, but not the state of checkboxes. */
export const readFieldValues = (element: Element): string =>
  [element, ...['input', 'select', 'textarea'].flatMap((tag) => findElementsByTag(tag, element))]
    .filter(hasValue)
    .map((field) => `${readText(field)}\n`)
    .join('');

/** Call this right before a tool types into a field or sets its value. */
export function prepareForTyping(field: Element): void {
  if (!hasValue(field)) return;
  // Stores the current text as well, so that another call doesn't replace the former one.
  typedTexts.set(field, { former: readText(field), text: field.value });
}

/** Call this right after a tool has typed into a field or set its value. */
export function noteTypedText(field: Element): void {
  const typed = typedTexts.get(field);
  if (typed && hasValue(field)) typed.text = field.value;
}
