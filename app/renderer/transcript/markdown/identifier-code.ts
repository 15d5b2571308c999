import type { Root } from 'mdast';
import { findAndReplace } from 'mdast-util-find-and-replace';

/**
 * Matches names such as MAX_RETRIES, os.path.join and TypeError, unless they are the last part of a path. To recognize
 * a path, it checks at most 255 characters before the name, because more would be slow.
 */
const IDENTIFIER =
  /\b(?<!\/[\w.-]{0,255})(?:[A-Z][A-Z\d]*(?:_[A-Z\d]+)+|[a-z]\w*(?:\.[A-Za-z_]\w*)+|[A-Z][A-Za-z\d]*(?:Error|Exception|Warning))\b/g;
const FILE_OR_SITE = /\.(?:com|org|net|io|dev|ai|co|md|txt|html|js|ts|py|json|css)$/i;

export function isCodeIdentifier(text: string): boolean {
  if (!text.includes('.')) return true;
  const parts = text.split('.');
  const lastPart = parts.at(-1) ?? '';
  const isClassName =
    /^[A-Z][A-Za-z\d]*$/.test(lastPart) && !/Error|Exception|Warning$/.test(lastPart);
  return !FILE_OR_SITE.test(text) && parts.every((part) => part.length > 1) && !isClassName;
}

/** Formats names that are obviously code as inline code. */
export const identifierCodePlugin = () => (tree: Root) =>
  findAndReplace(
    tree,
    [
      IDENTIFIER,
      (match: string) => isCodeIdentifier(match) && { type: 'inlineCode' as const, value: match },
    ],
    { ignore: ['link', 'linkReference'] },
  );
