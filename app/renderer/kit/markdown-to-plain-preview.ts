import { markdownToPlainText } from '../../../base/common/markdown-to-plain-text';
import { truncateText } from '../../../base/common/truncate-text';

const FENCED_CODE = /```[\s\S]*?(?:```|$)/g;

/** Converts Markdown to plain text on a single line, which is shortened if necessary. */
export function markdownToPlainPreview(text: string, maxLength = 120): string {
  const plain = markdownToPlainText(text.replace(FENCED_CODE, ' ')).replace(/\s+/g, ' ').trim();
  return plain.length > maxLength ? `${truncateText(plain, maxLength - 1).trimEnd()}…` : plain;
}
