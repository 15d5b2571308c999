import type { ElementQuery } from '../../contract/page-tools';
import { findElements } from './remembered-elements';

/** A field may write the same thing in its own way: spaces, capitals, or the signs of a telephone number. */
const essence = (text: string) =>
  text
    .replace(/[\s()]/g, '')
    .replace(/(?<=[\p{L}\p{N}])[-/]/gu, '')
    .normalize()
    .toLowerCase();

const CURRENCY_AND_THOUSANDS = /\p{Sc}|(?<=\d)[,.'’](?=\d{3}(?!\d))/gu;
const COUNTRY_CODE = /^\+\d{1,3}(?=\d{7})/;

/** Fields of money and of telephone numbers add what nobody types. */
function isKept(held: string, typed: string): boolean {
  const [is, wanted] = [essence(held), essence(typed)];
  const hasCode =
    COUNTRY_CODE.test(is) && /^\d{7,}$/.test(wanted) && is.length - wanted.length <= 4;
  return (
    is === wanted ||
    is.replace(CURRENCY_AND_THOUSANDS, '') === wanted ||
    (hasCode && is.endsWith(wanted))
  );
}

/** What stands in a field in place of what was typed there; null where the field took it. */
export function readBack(request: ElementQuery & { value: string }): string | null {
  const { element: field } = findElements(request);
  let held: string;
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) held = field.value;
  else if (field instanceof HTMLElement && field.isContentEditable) held = field.textContent;
  // It went with what was typed, as a search that has found its answer.
  else return null;
  if (isKept(held, request.value)) return null;
  const isSecret = field instanceof HTMLInputElement && field.type === 'password';
  return isSecret ? '•'.repeat(held.length) : held;
}
