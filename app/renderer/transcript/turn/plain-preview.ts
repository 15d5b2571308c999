/*
 * Turns markdown into a short one-line preview with regular expressions, and counts the words of a
 * text.
 */
import { truncateText } from '../../../../base/common/truncate-text';
import { splitIntoWords } from '../../../../base/common/unspaced-scripts';

const LONGEST_PREVIEW = 600;

/**
 * The order matters: code fences go before inline code, images before links, and whitespace is
 * collapsed last.
 */
const REPLACED: readonly (readonly [RegExp, string])[] = [
  [/```[\s\S]*?```/g, ' code block '],
  [/`([^`]*)`/g, '$1'],
  [/!\[[^\]]*\]\([^)]*\)/g, ''],
  [/\[([^\]]*)\]\([^)]*\)/g, '$1'],
  [/~~|[#>*_-]/g, ' '],
  [/\s+/g, ' '],
];

/** The beginning of a document without its markdown. */
export function plainPreview(content: string): string {
  const plain = REPLACED.reduce((text, [mark, words]) => text.replace(mark, words), content).trim();
  return plain.length > LONGEST_PREVIEW
    ? `${truncateText(plain, LONGEST_PREVIEW).trimEnd()}...`
    : plain;
}

export const wordCount = (content: string): number => splitIntoWords(content).length;
