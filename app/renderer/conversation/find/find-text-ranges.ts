/** Text finds its match across the elements that draw it, as its reader sees it. */

const BLOCKS =
  'address, article, aside, blockquote, dd, div, dl, dt, figcaption, figure, footer, form, h1, h2, ' +
  'h3, h4, h5, h6, header, hr, li, main, nav, ol, p, pre, section, table, tbody, td, tfoot, th, ' +
  'thead, tr, ul';
const UNREAD = 'script, style, .chat-find-bar';

/** Characters that stand side by side, in the page as in the text that is searched. */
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

const blockOf = (node: Node, root: Element) => {
  const block = node.parentElement?.closest(BLOCKS);
  return block && root.contains(block) ? block : root;
};

/** Its text nodes, and whether a line or a block ends before each. */
function* textNodes(root: Element): Generator<{ node: Text; beginsLine: boolean }> {
  const accept = (node: Node) =>
    node instanceof Element && node.matches(UNREAD)
      ? NodeFilter.FILTER_REJECT
      : NodeFilter.FILTER_ACCEPT;
  const walker = document.createTreeWalker(
    root,
    NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT,
    accept,
  );
  let block: Element | null = null;
  let isBroken = false;
  while (walker.nextNode()) {
    const node = walker.currentNode;
    if (node.nodeName === 'BR') isBroken = true;
    if (!(node instanceof Text) || !node.data) continue;
    const itsBlock = blockOf(node, root);
    yield { node, beginsLine: block !== null && (isBroken || itsBlock !== block) };
    block = itsBlock;
    isBroken = false;
  }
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
  for (const { node, beginsLine } of textNodes(root)) {
    if (last && beginsLine) add(' ', last, last.length);
    last = node;
    for (const { 0: words, index } of node.data.matchAll(WORDS_OR_BLANKS)) {
      const read = words.trim() ? words.toLowerCase() : ' ';
      if (read === ' ' || read.length === words.length) add(read, node, index);
      else addLetters(words, (letter, offset) => add(letter, node, index + offset));
    }
  }
  return { text: pieces.join(''), runs };
}

/** Some letters are longer in lower case: each of its parts stands where the letter does. */
function addLetters(words: string, add: (part: string, offset: number) => void): void {
  let offset = 0;
  for (const letter of words) {
    const read = letter.toLowerCase();
    for (let part = 0; part < read.length; part += 1) {
      add(read.charAt(part), offset + Math.min(part, letter.length - 1));
    }
    offset += letter.length;
  }
}

/** Every place under the element that says the query, in the order of the page. */
export function findTextRanges(root: Element, query: string): Range[] {
  const sought = query.trim().replace(/\s+/g, ' ').toLowerCase();
  if (!sought) return [];
  const { text, runs } = readText(root);
  let run = 0;
  const placeOf = (position: number) => {
    while ((runs[run + 1]?.start ?? Infinity) <= position) run += 1;
    const { start, node, offset } = runs[run] as Run;
    return { node, offset: offset + position - start };
  };
  const ranges: Range[] = [];
  let position = text.indexOf(sought);
  while (position >= 0) {
    const first = placeOf(position);
    const last = placeOf(position + sought.length - 1);
    const range = document.createRange();
    range.setStart(first.node, first.offset);
    range.setEnd(last.node, last.offset + 1);
    ranges.push(range);
    position = text.indexOf(sought, position + sought.length);
  }
  return ranges;
}
