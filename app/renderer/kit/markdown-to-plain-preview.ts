import { markdownAsTyped } from '../../../base/common/markdown-as-typed';

const MARKDOWN: readonly (readonly [RegExp, string])[] = [
  [/```[\s\S]*?(?:```|$)/g, ' '],
  [/!\[([^\]]*)\]\([^)]*\)/g, '$1'],
  [/\[([^\]]+)\]\([^)]*\)/g, '$1'],
  [/`([^`]*)`/g, '$1'],
  [/^ {0,3}(?:#{1,6}\s+|>\s?|[-*+]\s+|\d+\.\s+)/gm, ''],
  // Inside a word it is a letter of a name in code.
  [/\*+|~~|(?<![\p{L}\p{N}])_+|_+(?![\p{L}\p{N}])/gu, ''],
  [/\s+/g, ' '],
];

/** A text in one line, as far as it fits. */
export function markdownToPlainPreview(text: string, maxLength = 120): string {
  const plain = MARKDOWN.reduce(
    (rest, [mark, content]) => rest.replace(mark, content),
    markdownAsTyped(text),
  ).trim();
  return plain.length > maxLength ? `${plain.slice(0, maxLength - 1).trimEnd()}…` : plain;
}
