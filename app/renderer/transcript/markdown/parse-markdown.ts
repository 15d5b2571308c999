import type { Nodes, Root } from 'mdast';
import remarkGfm from 'remark-gfm';
import remarkParse from 'remark-parse';
import { type Processor, unified } from 'unified';
import { SKIP, visit } from 'unist-util-visit';

const parser = unified().use(remarkParse).use(remarkGfm).freeze();
const typedParser = unified()
  .data('micromarkExtensions', [{ disable: { null: ['characterReference'] } }])
  .use(remarkParse)
  .use(remarkGfm)
  .freeze();

const HAS_QUOTED_ADDRESS = /["'](?:https?:|www\.)/i;

/**
 * A quoted address ends with its quote, as in pasted JSON. Else all that follows up to the next blank
 * would belong to it, and be hidden behind the link's name.
 */
function endQuotedAddresses(tree: Root, parse: (text: string) => Root): Root {
  visit(tree, 'link', (link, index = 0, parent) => {
    const [before, [address]] = [parent?.children[index - 1], link.children];
    const quote = before?.type === 'text' && /["']$/.exec(before.value)?.[0];
    if (!quote || address?.type !== 'text' || !link.url.endsWith(address.value)) return undefined;
    const [shown = '', ...others] = address.value.split(quote);
    if (others.length === 0) return undefined;
    const rest = quote + others.join(quote);
    link.url = link.url.slice(0, -rest.length);
    address.value = shown;
    const [paragraph] = parse(rest).children;
    if (paragraph?.type === 'paragraph')
      parent?.children.splice(index + 1, 0, ...paragraph.children);
    return SKIP;
  });
  return tree;
}

/** Where somebody typed it, "&lt;" stands for itself. */
export function parseMarkdown(text: string, isTyped = false): Root {
  const parse = (part: string): Root => (isTyped ? typedParser : parser).parse(part);
  return HAS_QUOTED_ADDRESS.test(text) ? endQuotedAddresses(parse(text), parse) : parse(text);
}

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
