/** Reads the item that a row shows, such as a product in a shopping cart, and compares it with an earlier snapshot. */
import { ROWS, type Row } from './element-rows';
import { collectDistinctTexts, withoutMeasurements } from './element-texts';
import { readEnteredWords } from './entered-words';
import { getElementAndAncestors, isWithin } from './page-tree';
import type { UnnamedRow } from './unnamed-rows';

export interface Item {
  /** The item's text, without measurements. */
  text: string;
  /** The words in text fields, which aren't part of `text`. */
  words: readonly string[];
}

export interface RememberedRow {
  /** The number of levels in the DOM tree from the element up to the row that contains it. */
  rowHeight: number;
  /** The text of the row, which no other row has. Small numbers are left out, unless only they make it unique. */
  rowText: string;
  /** The texts in the row that the fewest other rows have, such as a person's name. */
  rareTexts: readonly string[];
  /** Whether no other row had these texts. */
  hasOwnName: boolean;
  /** Missing if the page was reloaded after the snapshot. */
  item?: Item;
  /** The time of the snapshot. Also missing after a reload. */
  readAt?: number;
  /** How often tools had used elements of the page before the snapshot. Also missing after a reload. */
  useCount?: number;
  /** Missing if the row has a name, or neither a number nor fields. */
  unnamedRow?: UnnamedRow | undefined;
}

/** Returns an element's row. If the row has several such elements, returns only the part that belongs to this element. */
function findItem(element: Element, { rowHeight, rowText }: RememberedRow): Element {
  const path = getElementAndAncestors(element);
  const isWholeRow = rowText.startsWith('1/1 ') || path[rowHeight]?.matches(ROWS);
  return path[isWholeRow ? rowHeight : rowHeight - 1] ?? element;
}

export function readItem(element: Element, row: RememberedRow): Item {
  const item = findItem(element, row);
  const text = withoutMeasurements(collectDistinctTexts(item).join('\n'));
  return { text, words: readEnteredWords(item) };
}

/** Returns whether the text fields of an item still contain all words that they contained in the snapshot. */
export const hasSameWords = (current: Item, { item }: { item?: Item }): boolean =>
  !item || item.words.every((each) => current.words.includes(each));

/** Returns whether a row still has its own name, whatever else in the row has changed. */
export const hasSameName = (
  current: Row | undefined,
  { rareTexts, hasOwnName }: RememberedRow,
): boolean => hasOwnName && current?.rareTexts.join('\n') === rareTexts.join('\n');

/** Replaces the numbers that can change by themselves, as in “Tea 08:47” and “3 shares, worth 169.38”. */
const withoutLiveNumbers = (text: string) =>
  withoutMeasurements(text).replace(/(?<=\p{L}.*)\d+([.,:]\d+)+/gu, '#');

/**
 * Returns whether an element's row still has one of its rare texts. If not, the page uses the element for another row.
 * Numbers in these texts may only differ if they are known to change by themselves.
 */
export function isInSameRow(
  element: Element,
  { rowHeight, rareTexts }: RememberedRow,
  hasLiveNumbers = false,
): boolean {
  if (rareTexts.length === 0) return true;
  const read = hasLiveNumbers ? withoutLiveNumbers : String;
  const row = getElementAndAncestors(element)[rowHeight];
  const texts = row ? collectDistinctTexts(row).map(read) : [];
  return rareTexts.some((each) => texts.includes(read(each)));
}

/** The elements that tools have clicked or changed, in this order. */
const used: WeakRef<Element>[] = [];

/** Call this right before a tool clicks or changes an element. */
export function rememberUse(element: Element): void {
  used.push(new WeakRef(element));
}

/** Returns how often tools have clicked or changed elements of the page. */
export const countUses = (): number => used.length;

/** When each element wasn't found for the first time. */
const refusedAt = new Map<string, number>();
/** The elements around which text changes all the time, such as a price or the time on a stopwatch. */
const live = new Set<string>();

/**
 * Call this if an element from a snapshot isn't found. Returns whether the text around it changes all the time. This is the
 * case if the agent had read the page again after a refusal, and the element can't be found although no tool was used since.
 */
export function hasLiveText(listed: RememberedRow & { text: string; rowName: string }): boolean {
  const key = `${listed.text}\n${withoutLiveNumbers(listed.rowName)}`;
  const firstTime = refusedAt.get(key) ?? performance.now();
  refusedAt.set(key, firstTime);
  if ((listed.readAt ?? 0) > firstTime && listed.useCount === used.length) live.add(key);
  return live.has(key);
}

/** Returns whether a tool has used an element's item since the snapshot, or right before it. */
export function isItemInUse(element: Element, row: RememberedRow): boolean {
  const item = findItem(element, row);
  const recent = used.slice(Math.max(0, (row.useCount ?? 0) - 1)).map((each) => each.deref());
  return recent.some((each) => each && isWithin(each, item));
}

/**
 * Returns whether an element clearly still belongs to the same item. This requires the same text, and the same words in
 * text fields. If a tool has used the item, its text is expected to change, so only its name has to be the same. The same
 * applies to a numbered row with fields, because the values of these fields are compared separately.
 */
export function isItemUnchanged(element: Element, row: RememberedRow): boolean {
  const isUsed = isItemInUse(element, row);
  const hasName = isUsed && row.hasOwnName && /\p{L}/u.test(row.rareTexts.join(' '));
  if (hasName || (row.unnamedRow?.isNumbered && row.unnamedRow.values))
    return isInSameRow(element, row);
  if (!row.item?.words.length) return false;
  const current = readItem(element, row);
  return hasSameWords(current, row) && (isUsed || current.text === row.item.text);
}
