import type { ElementQuery } from '../../contract/page-tools';
import { noteTypedText } from './entered-words';
import { findElements } from './remembered-elements';

/**
 * Removes differences that come from the field's formatting: spaces, capital letters, and the punctuation of telephone
 * numbers.
 */
const normalizeText = (text: string) =>
  text
    .replace(/[\s()]/g, '')
    .replace(/(?<=[\p{L}\p{N}])[-/]/gu, '')
    .normalize()
    .toLowerCase();

const CURRENCY_AND_THOUSANDS = /\p{Sc}|(?<=\d)[,.'’](?=\d{3}(?!\d))/gu;
const COUNTRY_CODE = /^\+\d{1,3}(?=\d{7})/;

/**
 * Returns whether a field contains the typed text. Fields for money and telephone numbers may add a currency sign,
 * thousands separators or a country code.
 */
function isKept(actual: string, typed: string): boolean {
  const [is, wanted] = [normalizeText(actual), normalizeText(typed)];
  const hasCode =
    COUNTRY_CODE.test(is) && /^\d{7,}$/.test(wanted) && is.length - wanted.length <= 4;
  return (
    is === wanted ||
    is.replace(CURRENCY_AND_THOUSANDS, '') === wanted ||
    (hasCode && is.endsWith(wanted))
  );
}

/** Returns the content of a field if it differs from the text that was typed into it, and null otherwise. */
export function readFieldValueIfDifferent(
  expectedField: ElementQuery & { value: string },
): string | null {
  const { element: field } = findElements(expectedField);
  if (field) noteTypedText(field);
  let actual: string;
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)
    actual = field.value;
  else if (field instanceof HTMLElement && field.isContentEditable) actual = field.textContent;
  else return null;
  if (isKept(actual, expectedField.value)) return null;
  const isSecret = field instanceof HTMLInputElement && field.type === 'password';
  return isSecret ? '•'.repeat(actual.length) : actual;
}
