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
  element.classList.contains('chat-find-bar');

/** Consecutive characters of a text node that are also consecutive in the searched text. */
interface Run {
  start: number;
  node: Text;
  offset: number;
}

interface ReadText {
  text: string;
  runs: Run[];
}

const WORDS_OR_BLANKS = /\S+(?: \S+)*|\s+/g;

/** Calls `read` for each text node in order. `beginsLine` says whether a new line or block begins before the node. */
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

function readText(root: Element): ReadText {
  const pieces: string[] = [];
  const runs: Run[] = [];
  let length = 0;
  const add = (piece: string, node: Text, offset: number) => {
    if (piece === ' ' && pieces.at(-1) === ' ') return;
    pieces.push(piece);
    runs.push({ start: length, node, offset });
    length += piece.length;
  };
  let last: Text | null = null;
  readTextNodes(root, (node, beginsLine) => {
    if (last && beginsLine) add(' ', last, last.length);
    last = node;
    for (const { 0: words, index } of node.data.matchAll(WORDS_OR_BLANKS)) {
      add(words.trim() ? words : ' ', node, index);
    }
  });
  return { text: pieces.join(''), runs };
}

/** Finds all matches below an element, in the order of the page. A match may extend across several elements. */
export function findTextRanges(root: Element, query: string): Range[] {
  const pattern = createQueryPattern(query);
  if (!pattern) return [];
  const { text, runs } = readText(root);
  let run = 0;
  const placeOf = (position: number) => {
    while ((runs[run + 1]?.start ?? Infinity) <= position) run += 1;
    const { start, node, offset } = runs[run] as Run;
    return { node, offset: offset + position - start };
  };
  return findMatchRanges(text, pattern).map(({ start, end }) => {
    const first = placeOf(start);
    const last = placeOf(end - 1);
    const range = document.createRange();
    range.setStart(first.node, first.offset);
    range.setEnd(last.node, last.offset + 1);
    return range;
  });
}
