import type { Root } from 'mdast';
import { findAndReplace } from 'mdast-util-find-and-replace';

/** Turns newlines within a paragraph into line breaks, as chats show them. */
export const lineBreaksPlugin = () => (tree: Root) =>
  findAndReplace(tree, [/\r?\n/g, () => ({ type: 'break' as const })]);
