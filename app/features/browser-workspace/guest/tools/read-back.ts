import type { ElementQuery } from '../../contract/page-tools';
import { findAll, pick } from './engine';

/** A field may write the same thing in its own way: spaces, capitals, or the signs of a telephone number. */
const essence = (text: string) =>
  text
    .replace(/[\s()]|(?<=[\p{L}\p{N}])[-/]/gu, '')
    .normalize()
    .toLowerCase();

/** What stands in a field in place of what was typed there; null where the field took it. */
export function readBack(request: ElementQuery & { value: string }): string | null {
  const field = pick(findAll(request.selector), request);
  let held: string;
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) held = field.value;
  else if (field instanceof HTMLElement && field.isContentEditable) held = field.textContent;
  // It went with what was typed, as a search that has found its answer.
  else return null;
  if (essence(held) === essence(request.value)) return null;
  const isSecret = field instanceof HTMLInputElement && field.type === 'password';
  return isSecret ? '•'.repeat(held.length) : held;
}
