import type { Root } from 'mdast';
import { findAndReplace } from 'mdast-util-find-and-replace';

/** In a chat a new line is a new line. */
export const lineBreaksPlugin = () => (tree: Root) =>
  findAndReplace(tree, [/\r?\n/g, () => ({ type: 'break' as const })]);
