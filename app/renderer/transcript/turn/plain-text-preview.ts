/*
 * Reduces markdown to one line of plain text for a preview, and counts words in the text as given.
 */
import { truncateText } from '../../../../base/common/truncate-text';
import { splitIntoWords } from '../../../../base/common/unspaced-scripts';

const MAX_PREVIEW_LENGTH = 600;

/**
 * Images must precede links, or the link pattern would turn `![b](c.png)` into "!b" instead of
 * removing it.
 */
const REPLACED: readonly (readonly [RegExp, string])[] = [
  [/```[\s\S]*?```/g, ' code block '],
  [/`([^`]*)`/g, '$1'],
  [/!\[[^\]]*\]\([^)]*\)/g, ''],
  [/\[([^\]]*)\]\([^)]*\)/g, '$1'],
  [/~~|[#>*_-]/g, ' '],
  [/\s+/g, ' '],
];

/** Returns the beginning of a document as plain text, without markdown. */
export function createPlainTextPreview(content: string): string {
  const plain = REPLACED.reduce((text, [mark, words]) => text.replace(mark, words), content).trim();
  return plain.length > MAX_PREVIEW_LENGTH
    ? `${truncateText(plain, MAX_PREVIEW_LENGTH).trimEnd()}...`
    : plain;
}

export const countWords = (content: string): number => splitIntoWords(content).length;
