import type { Nodes, Root } from 'mdast';
import type { Processor } from 'unified';
import { visit } from 'unist-util-visit';
import {
  separateUrlsFromFollowingCjkText,
  UNSPACED,
} from '../../../../base/common/unspaced-scripts';
import { createMarkdownParser } from './markdown-parser';
import { createCodeFenceFinder } from './normalize-markdown';
import { parsePrompt } from './parse-prompt';

const parser = createMarkdownParser().freeze();

const QUOTED_ADDRESS = /(["'])((?:https?:|www\.)(?:(?!\1)\S)*)\1/gi;
/** Matches a URL in angle brackets. Ignores the target of a link with a label, as in `[label](<address>)`. */
const BRACKETED_ADDRESS = /(?<!\]\()<https?:[^\s<>]+(?=>)/gi;
/**
 * A rare kind of space. It is inserted after a URL, so that the parser doesn't include the following text in the URL,
 * and removed after parsing.
 */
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

/**
 * Removes the content of long code blocks from a text. `codeByLine` maps the number of the line that opens a code block
 * to the content that was removed from it.
 */
function removeLongCode(text: string) {
  const fences = createCodeFenceFinder();
  const remainingLines: string[] = [];
  const codeByLine = new Map<number, string>();
  /** The number of the line that opened the current code block, or null outside of code blocks. */
  let openingLine: number | null = null;
  for (const line of text.split('\n')) {
    const wasOpen = fences.isOpen();
    // Tell the fence tracker about this line, so that `fences.isOpen` is up to date.
    fences.isFenced(line);
    const isOpen = fences.isOpen();
    if (!wasOpen) {
      openingLine = isOpen && OPENING.test(line) ? remainingLines.length + 1 : null;
    } else if (!isOpen && openingLine !== null) {
      const code = remainingLines.slice(openingLine).join('\n');
      if (code.length >= LONG_CODE) {
        // Removes everything after the line that opens the unfinished code block.
        remainingLines.length = openingLine;
        codeByLine.set(openingLine, code);
      }
    }
    remainingLines.push(line);
  }
  return { remainingLines, codeByLine };
}

/**
 * Parses a text, but leaves out the content of its long code blocks, because parsing it would take a long time. Then
 * inserts this content into the result.
 */
function parseAroundCode(text: string): Root {
  if (text.length < LONG_CODE) return parser.parse(text);
  const { remainingLines, codeByLine } = removeLongCode(text);
  if (codeByLine.size === 0) return parser.parse(text);

  const tree = parser.parse(remainingLines.join('\n'));
  visit(tree, 'code', (node) => {
    const line = node.position?.start.line ?? 0;
    const code = codeByLine.get(line);
    if (code === undefined || node.value !== '') return;
    node.value = code;
    codeByLine.delete(line);
  });
  // Code blocks are removed before parsing and put back afterwards. If one couldn't be put back, for example because it
  // is within HTML, parse the complete text instead.
  return codeByLine.size === 0 ? tree : parser.parse(text);
}

/**
 * Parses markdown. Ends a URL in quotation marks at the closing mark, as in JSON, because the parser would include
 * everything up to the next space. In prompts (`isPrompt`), also ends a URL in angle brackets at the closing bracket.
 */
export function parseMarkdown(text: string, isPrompt = false): Root {
  const preparedText = isPrompt ? text.replace(BRACKETED_ADDRESS, `$&${GAP}`) : text;
  const separated = separateUrlsFromFollowingCjkText(
    preparedText.replace(QUOTED_ADDRESS, `$1$2${GAP}$1`),
    GAP,
  );
  const tree = isPrompt ? parsePrompt(separated) : parseAroundCode(separated);
  if (separated !== text) visit(tree, closeGaps);
  return tree;
}

/** Copies a tree without the source positions. They need much memory, and rendering doesn't use them. */
function copyOf<Part extends Nodes>(part: Part): Part {
  const copy = { ...part, position: undefined };
  if ('children' in copy) Object.assign(copy, { children: copy.children.map(copyOf) });
  return copy;
}

/**
 * A plugin that makes the renderer use the given tree instead of parsing the text again. Rendering changes the tree, so
 * the renderer gets a copy.
 */
export const createSkipParsingPlugin = (parsedMarkdown: Root) =>
  function usesParsed(this: Processor) {
    this.parser = () => copyOf(parsedMarkdown);
  };
