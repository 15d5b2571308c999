import type { Nodes, Root } from 'mdast';
import remarkGfm from 'remark-gfm';
import remarkParse from 'remark-parse';
import { type Processor, unified } from 'unified';

const parser = unified().use(remarkParse).use(remarkGfm).freeze();
const typedParser = unified()
  .data('micromarkExtensions', [{ disable: { null: ['characterReference'] } }])
  .use(remarkParse)
  .use(remarkGfm)
  .freeze();

/** Where somebody typed it, "&lt;" stands for itself. */
export const parseMarkdown = (text: string, isTyped = false): Root =>
  (isTyped ? typedParser : parser).parse(text);

/** Without the places in the source, which nobody asks for and which are most of a tree. */
function copyOf<Part extends Nodes>(part: Part): Part {
  const copy = { ...part, position: undefined };
  if ('children' in copy) Object.assign(copy, { children: copy.children.map(copyOf) });
  return copy;
}

/** Has the renderer take a parsed text instead of parsing it again; it changes its own copy. */
export const parsedPlugin = (tree: Root) =>
  function usesParsed(this: Processor) {
    this.parser = () => copyOf(tree);
  };
