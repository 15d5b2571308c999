import type { Nodes, Root } from 'mdast';
import type { Processor } from 'unified';
import { visit } from 'unist-util-visit';
import { insertAfterUrls, UNSPACED } from '../../../../base/common/unspaced-scripts';
import { markdownReader } from './markdown-reader';
import { fenceFinder } from './normalize-markdown';
import { parsePrompt } from './parse-prompt';

const parser = markdownReader().freeze();

const QUOTED_ADDRESS = /(["'])((?:https?:|www\.)(?:(?!\1)\S)*)\1/gi;
/** Not that of a link with a name. */
const BRACKETED_ADDRESS = /(?<!\]\()<https?:[^\s<>]+(?=>)/gi;
/** A blank that nobody types. */
const GAP = '\u205f';
const GAP_AFTER_ADDRESS = new RegExp(`${GAP}(?=["'>]|${UNSPACED})`, 'gu');

function closeGaps(node: Nodes): void {
  for (const [key, value] of Object.entries(node)) {
    if (typeof value !== 'string') continue;
    Object.assign(node, { [key]: value.replace(GAP_AFTER_ADDRESS, '') });
  }
}

const LONG_CODE = 10_000;
const OPENING = /^(?:`{3}|~{3})/;

/** The parser would read each line of a long fence, only to leave it as it is. */
function parseAroundCode(text: string): Root {
  if (text.length < LONG_CODE) return parser.parse(text);
  const fences = fenceFinder();
  const kept = new Map<number, string>();
  const lines: string[] = [];
  let opening = -1;
  for (const line of text.split('\n')) {
    const wasOpen = fences.isOpen();
    fences.isFenced(line);
    if (!wasOpen) opening = fences.isOpen() && OPENING.test(line) ? lines.length : -1;
    else if (!fences.isOpen() && opening >= 0) {
      const code = lines.slice(opening + 1).join('\n');
      if (code.length >= LONG_CODE) {
        lines.length = opening + 1;
        kept.set(lines.length, code);
      }
    }
    lines.push(line);
  }
  if (kept.size === 0) return parser.parse(text);
  const tree = parser.parse(lines.join('\n'));
  visit(tree, 'code', (node) => {
    const line = node.position?.start.line ?? 0;
    const code = kept.get(line);
    if (code === undefined || node.value !== '') return;
    node.value = code;
    kept.delete(line);
  });
  // Markup around it makes it no code, and a line that seems to end it may belong to it.
  return kept.size === 0 ? tree : parser.parse(text);
}

/**
 * A quoted address ends with its quote, as in pasted JSON: else all that follows up to the next blank
 * would belong to it, and be hidden behind its name. In a prompt brackets are shown, and end one too.
 */
export function parseMarkdown(text: string, isTyped = false): Root {
  const shown = isTyped ? text.replace(BRACKETED_ADDRESS, `$&${GAP}`) : text;
  const separated = insertAfterUrls(shown.replace(QUOTED_ADDRESS, `$1$2${GAP}$1`), GAP);
  const tree = isTyped ? parsePrompt(separated) : parseAroundCode(separated);
  if (separated !== text) visit(tree, closeGaps);
  return tree;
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
