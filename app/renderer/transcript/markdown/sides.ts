import type { Root } from 'mdast';
import { visit } from 'unist-util-visit';

/** Lists and quotations have their marks on the side where their letters begin. */
export const sidesPlugin = () => (tree: Root) =>
  visit(tree, ['list', 'blockquote'], (block) => {
    const { hProperties } = block.data ?? {};
    block.data = { ...block.data, hProperties: { ...hProperties, dir: 'auto' } };
  });
