import {
  type DiffColumns,
  type DiffViewMode,
  findRowIndexInUpdatedDiff,
  getCachedDiffColumns,
} from './diff-columns';
import type { MatchingLine } from './search-matches';
import type { WorkingTreeDiffFile } from './working-tree-diff';

/**
 * The heights of a card's parts in pixels. They must match the style sheet, because positions are calculated without
 * rendering.
 */
export const ROW_HEIGHT = 24;
export const HEADER_HEIGHT = 36;
const NOTE_HEIGHT = 32;
/** The space below the lines for a horizontal scrollbar. */
const FOOTER_HEIGHT = 12;

export interface DiffCard {
  file: WorkingTreeDiffFile;
  /** Null if the card is collapsed, or if the file has no lines to show. */
  columns: DiffColumns | null;
  isCollapsed: boolean;
  top: number;
  height: number;
}

/** The positions of the cards for all changed files, one below the other. */
export interface CardLayout {
  cards: readonly DiffCard[];
  height: number;
}

/** Calculates the position and height of the card for each changed file. */
export function layoutCards(
  files: readonly WorkingTreeDiffFile[],
  viewMode: DiffViewMode,
  collapsedFiles: ReadonlySet<string>,
): CardLayout {
  let top = 0;
  const cards = files.map((file): DiffCard => {
    const isCollapsed = collapsedFiles.has(file.displayPath);
    const hasLines = !isCollapsed && !file.isBinary && file.hunks.length > 0;
    const columns = hasLines ? getCachedDiffColumns(file.hunks, viewMode) : null;
    const linesHeight = (columns?.[0]?.length ?? 0) * ROW_HEIGHT + FOOTER_HEIGHT;
    const bodyHeight = columns ? linesHeight : NOTE_HEIGHT;
    const card = {
      file,
      columns,
      isCollapsed,
      top,
      height: HEADER_HEIGHT + (isCollapsed ? 0 : bodyHeight),
    };
    top += card.height;
    return card;
  });
  return { cards, height: top };
}

/** Returns the index of the first card that extends below this position. */
function findCardIndex({ cards }: CardLayout, position: number): number {
  let low = 0;
  let high = Math.max(0, cards.length - 1);
  while (low < high) {
    const middle = (low + high) >> 1;
    const card = cards[middle];
    if (card && card.top + card.height > position) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** The visible part of the list. */
export interface ScrollWindow {
  top: number;
  height: number;
}

/**
 * Returns the range of visible cards, with one additional card on either side for keyboard navigation. The end is
 * exclusive.
 */
export function getVisibleCardRange(
  layout: CardLayout,
  { top, height }: ScrollWindow,
): [number, number] {
  const last = findCardIndex(layout, top + height);
  return [Math.max(0, findCardIndex(layout, top) - 1), Math.min(layout.cards.length, last + 2)];
}

const STEP = 8;

/**
 * Returns the range of visible rows. Rounds it to steps of 8 rows, so that new rows aren't rendered after each small
 * scroll.
 */
export function getVisibleRowRange(
  { top, height }: ScrollWindow,
  firstRowTop: number,
  rowCount: number,
): [number, number] {
  const within = (row: number) => Math.max(0, Math.min(rowCount, row * STEP));
  const step = STEP * ROW_HEIGHT;
  return [
    within(Math.floor((top - firstRowTop) / step)),
    within(Math.ceil((top + height - firstRowTop) / step)),
  ];
}

/** Returns the vertical position of a line. For a collapsed file, returns the position of the file. */
export function getLineTop({ cards }: CardLayout, { fileKey, line }: MatchingLine): number {
  const card = cards.find(({ file }) => file.key === fileKey);
  const rows = card?.columns?.map((column) => column.indexOf(line)).filter((row) => row >= 0);
  const within = rows?.length ? HEADER_HEIGHT + Math.min(...rows) * ROW_HEIGHT : 0;
  return (card?.top ?? 0) + within;
}

/** Returns the scroll position that keeps the top line in place after the layout has changed. */
export function getScrollTopAfterChange(
  before: CardLayout,
  after: CardLayout,
  scrollTop: number,
): number {
  const topIndex = findCardIndex(before, scrollTop);
  const topCard = before.cards[topIndex];
  if (!topCard || scrollTop <= 0) return scrollTop;

  const newCards = new Map(after.cards.map((card) => [card.file.key, card]));
  const newTopCard = newCards.get(topCard.file.key);
  if (!newTopCard) {
    const nextFile = before.cards.slice(topIndex).find(({ file }) => newCards.has(file.key))?.file;
    const nextCard = nextFile && newCards.get(nextFile.key);
    return nextCard?.top ?? Math.min(scrollTop, after.height);
  }

  const scrolledBy = scrollTop - topCard.top;
  // If either card has no columns, as for a collapsed file or an image, there are no rows to compare, so keep the
  // position of the whole card.
  if (!topCard.columns || !newTopCard.columns) {
    const hasSameHeight = topCard.height === newTopCard.height;
    return newTopCard.top + (hasSameHeight ? scrolledBy : 0);
  }
  const topRow = Math.floor(scrolledBy / ROW_HEIGHT);
  const newTopRow = findRowIndexInUpdatedDiff(topCard.columns, newTopCard.columns, topRow);
  return newTopCard.top + scrolledBy + (newTopRow - topRow) * ROW_HEIGHT;
}
