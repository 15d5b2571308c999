import { cutText } from '../../../../base/common/cut-text';
import { wordsOf } from '../../../../base/common/unspaced-scripts';

const LONGEST_PREVIEW = 600;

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
  return plain.length > LONGEST_PREVIEW ? `${cutText(plain, LONGEST_PREVIEW).trimEnd()}...` : plain;
}

export const wordCount = (content: string): number => wordsOf(content).length;
