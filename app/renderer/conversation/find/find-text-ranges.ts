import { findMatchRanges } from '../../../../base/common/search-pattern';
import { createQueryPattern } from './query-pattern';

/** Elements that begin a new line. A word never continues across their borders. */
const BLOCKS: ReadonlySet<string> = new Set(
  (
    'ADDRESS ARTICLE ASIDE BLOCKQUOTE DD DIV DL DT FIGCAPTION FIGURE FOOTER FORM H1 H2 H3 H4 H5 H6 ' +
    'HEADER HR LI MAIN NAV OL P PRE SECTION TABLE TBODY TD TFOOT TH THEAD TR UL'
  ).split(' '),
);

const isSkipped = (element: Element) =>
  element.tagName === 'SCRIPT' ||
  element.tagName === 'STYLE' ||
  element.classList.contains('chat-find-bar') ||
  element.classList.contains('markdown-link__hidden-folders');

/** A part of the searched text that comes from a single text node. */
interface TextPart {
  /** The position at which this part begins in the searched text. */
  start: number;
  node: Text;
  offset: number;
}

interface ReadText {
  text: string;
  runs: TextPart[];
}

const WORDS_OR_BLANKS = /\S+(?: \S+)*|\s+/g;

/** Calls `read` for each text node in order. `beginsLine` is true if a new line or block begins before the node. */
function readTextNodes(root: Element, read: (node: Text, beginsLine: boolean) => void): void {
  let lastBlock: Element | null = null;
  let hasLineBreak = false;
  const visit = (element: Element, block: Element) => {
    for (let node = element.firstChild; node; node = node.nextSibling) {
      if (node instanceof Element) {
        if (node.tagName === 'BR') hasLineBreak = true;
        if (!isSkipped(node)) visit(node, BLOCKS.has(node.tagName) ? node : block);
      } else if (node instanceof Text && node.data) {
        read(node, lastBlock !== null && (hasLineBreak || lastBlock !== block));
        lastBlock = block;
        hasLineBreak = false;
      }
    }
  };
  visit(root, root);
}

/**
 * Returns the text of an element, with a single space for each sequence of white space. `runs` tells in which text node
 * each part of the text is.
 */
function readText(root: Element): ReadText {
  const pieces: string[] = [];
  const runs: TextPart[] = [];
  let length = 0;
  const add = (piece: string, node: Text, offset: number) => {
    if (piece === ' ' && pieces.at(-1) === ' ') return;
    pieces.push(piece);
    runs.push({ start: length, node, offset });
    length += piece.length;
  };
  let previousNode: Text | null = null;
  readTextNodes(root, (node, beginsLine) => {
    if (previousNode && beginsLine) add(' ', previousNode, previousNode.length);
    previousNode = node;
    for (const match of node.data.matchAll(WORDS_OR_BLANKS)) {
      const isBlank = !match[0].trim();
      add(isBlank ? ' ' : match[0], node, match.index);
    }
  });
  return { text: pieces.join(''), runs };
}

/** Finds all matches below an element, in the order of the page. A match may extend across several elements. */
export function findTextRanges(root: Element, query: string): Range[] {
  const pattern = createQueryPattern(query);
  if (!pattern) return [];
  const { text, runs } = readText(root);
  let runIndex = 0;
  /**
   * Finds the text node at a position. Continues the search from the previous position, so positions must be passed in
   * ascending order.
   */
  const findNode = (position: number) => {
    while ((runs[runIndex + 1]?.start ?? Infinity) <= position) runIndex += 1;
    const { start, node, offset } = runs[runIndex] as TextPart;
    return { node, offset: offset + position - start };
  };
  return findMatchRanges(text, pattern).map(({ start, end }) => {
    const first = findNode(start);
    const last = findNode(end - 1);
    const range = document.createRange();
    range.setStart(first.node, first.offset);
    range.setEnd(last.node, last.offset + 1);
    return range;
  });
}
