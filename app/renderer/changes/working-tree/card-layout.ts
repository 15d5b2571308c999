import { columnsOf, type DiffColumns, type DiffViewMode, followRow } from './diff-columns';
import type { FoundLine } from './search-matches';
import type { WorkingTreeDiffFile } from './working-tree-diff';

/** In pixels, as in the style sheet: with them every place is known without measuring. */
export const ROW_HEIGHT = 24;
export const HEADER_HEIGHT = 36;
const NOTE_HEIGHT = 32;
/** Below the lines, for the scrollbar of long ones. */
const FOOT_HEIGHT = 12;

export interface DiffCard {
  file: WorkingTreeDiffFile;
  /** Absent where no lines are shown. */
  columns: DiffColumns | null;
  isCollapsed: boolean;
  top: number;
  height: number;
}

/** The changed files one below the other. */
export interface CardLayout {
  cards: readonly DiffCard[];
  height: number;
}

export function layoutCards(
  files: readonly WorkingTreeDiffFile[],
  viewMode: DiffViewMode,
  collapsedFiles: ReadonlySet<string>,
): CardLayout {
  let top = 0;
  const cards = files.map((file): DiffCard => {
    const isCollapsed = collapsedFiles.has(file.displayPath);
    const hasLines = !isCollapsed && !file.isBinary && file.hunks.length > 0;
    const columns = hasLines ? columnsOf(file.hunks, viewMode) : null;
    const body = columns ? (columns[0]?.length ?? 0) * ROW_HEIGHT + FOOT_HEIGHT : NOTE_HEIGHT;
    const card = {
      file,
      columns,
      isCollapsed,
      top,
      height: HEADER_HEIGHT + (isCollapsed ? 0 : body),
    };
    top += card.height;
    return card;
  });
  return { cards, height: top };
}

/** The first card that reaches below this height. */
function cardAt({ cards }: CardLayout, height: number): number {
  let low = 0;
  let high = Math.max(0, cards.length - 1);
  while (low < high) {
    const middle = (low + high) >> 1;
    const card = cards[middle];
    if (card && card.top + card.height > height) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** What is in sight of the surface. */
export interface ScrollWindow {
  top: number;
  height: number;
}

/** The cards in sight, with one more on either side for the keyboard; the last is left out. */
export function cardsInSight(layout: CardLayout, { top, height }: ScrollWindow): [number, number] {
  const last = cardAt(layout, top + height);
  return [Math.max(0, cardAt(layout, top) - 1), Math.min(layout.cards.length, last + 2)];
}

const STEP = 8;

/** The rows in sight, in steps: few of the pixels that one scrolls bring new ones. */
export function rowsInSight(
  { top, height }: ScrollWindow,
  rowsTop: number,
  count: number,
): [number, number] {
  const within = (row: number) => Math.max(0, Math.min(count, row * STEP));
  const step = STEP * ROW_HEIGHT;
  return [
    within(Math.floor((top - rowsTop) / step)),
    within(Math.ceil((top + height - rowsTop) / step)),
  ];
}

/** Where a line begins; in a closed file, where the file does. */
export function topOfLine({ cards }: CardLayout, { fileKey, line }: FoundLine): number {
  const card = cards.find(({ file }) => file.key === fileKey);
  const rows = card?.columns?.map((column) => column.indexOf(line)).filter((row) => row >= 0);
  const within = rows?.length ? HEADER_HEIGHT + Math.min(...rows) * ROW_HEIGHT : 0;
  return (card?.top ?? 0) + within;
}

/** How far to scroll so that the reader sees the same line at the same height as before. */
export function keepPlace(before: CardLayout, after: CardLayout, top: number): number {
  const first = cardAt(before, top);
  const card = before.cards[first];
  if (!card || top <= 0) return top;
  const places = new Map(after.cards.map((next) => [next.file.key, next]));
  const stayed = places.get(card.file.key);
  if (!stayed) {
    const next = before.cards.slice(first).find(({ file }) => places.has(file.key));
    return (next && places.get(next.file.key)?.top) ?? Math.min(top, after.height);
  }
  // Under the file's own header, which stays in sight, stands the first line that can be read.
  const inRows = top - card.top;
  if (!card.columns || !stayed.columns) {
    return stayed.top + (card.height === stayed.height ? inRows : 0);
  }
  const row = Math.floor(inRows / ROW_HEIGHT);
  const moved = followRow(card.columns, stayed.columns, row) - row;
  return stayed.top + inRows + moved * ROW_HEIGHT;
}
