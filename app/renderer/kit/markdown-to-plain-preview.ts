import { cutText } from '../../../base/common/cut-text';
import { plainWords } from '../../../base/common/plain-words';

const FENCED_CODE = /```[\s\S]*?(?:```|$)/g;

/** A text in one line, as far as it fits. */
export function markdownToPlainPreview(text: string, maxLength = 120): string {
  const plain = plainWords(text.replace(FENCED_CODE, ' ')).replace(/\s+/g, ' ').trim();
  return plain.length > maxLength ? `${cutText(plain, maxLength - 1).trimEnd()}…` : plain;
}
