import type { Root } from 'mdast';
import { findAndReplace } from 'mdast-util-find-and-replace';

/**
 * MAX_RETRIES, os.path.join, TypeError. The end of a path belongs to the path, in which no name is longer than
 * 255 characters: looking back without an end takes too long in a text without blanks.
 */
const IDENTIFIER =
  /\b(?<!\/[\w.-]{0,255})(?:[A-Z][A-Z\d]*(?:_[A-Z\d]+)+|[a-z]\w*(?:\.[A-Za-z_]\w*)+|[A-Z][A-Za-z\d]*(?:Error|Exception|Warning))\b/g;
const FILE_OR_SITE = /\.(?:com|org|net|io|dev|ai|co|md|txt|html|js|ts|py|json|css)$/i;

export function isCodeIdentifier(text: string): boolean {
  if (!text.includes('.')) return true;
  const parts = text.split('.');
  const last = parts.at(-1) ?? '';
  const isClassName = /^[A-Z][A-Za-z\d]*$/.test(last) && !/Error|Exception|Warning$/.test(last);
  return !FILE_OR_SITE.test(text) && parts.every((part) => part.length > 1) && !isClassName;
}

/** Names that are obviously code look like it. */
export const identifierCodePlugin = () => (tree: Root) =>
  findAndReplace(
    tree,
    [
      IDENTIFIER,
      (match: string) => isCodeIdentifier(match) && { type: 'inlineCode' as const, value: match },
    ],
    { ignore: ['link', 'linkReference'] },
  );
