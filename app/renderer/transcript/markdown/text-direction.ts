import type { Root } from 'mdast';
import { visit } from 'unist-util-visit';

/** Makes lists and quotations follow the direction of their text, so that their markers are on the correct side. */
export const textDirectionPlugin = () => (tree: Root) =>
  visit(tree, ['list', 'blockquote'], (block) => {
    const { hProperties } = block.data ?? {};
    block.data = { ...block.data, hProperties: { ...hProperties, dir: 'auto' } };
  });
