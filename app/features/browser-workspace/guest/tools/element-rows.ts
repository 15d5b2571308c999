/** Reads the texts of rows, which identify the elements inside them. */
import { CALENDARS, readDaysOfCalendarAroundElement } from './calendars';
import { collectDistinctTexts, withoutMeasurements, withoutSmallNumbers } from './element-texts';
import { getElementAndAncestors, isWithin } from './page-tree';

export const ROWS = 'li,tr:not(thead tr),[role=row]:not(:has([role=columnheader])),[role=listitem]';
export const DETAILS = 'tr:has(> [colspan]:only-child)';
const MARKED_DETAILS = `tr:has([aria-expanded=true]) + ${DETAILS}`;
export const LISTS = `${CALENDARS},ul,ol,[role=list],[role=listbox],[role=feed],[role=tree]`;

/** The number of items that are read from each list in an element's row. */
const MAX_ITEMS = 20;

const countAll = (texts: readonly string[]) =>
  new Map(Array.from(Map.groupBy(texts, String), ([text, same]) => [text, same.length]));

export interface Row {
  texts: string[];
  uniqueText?: string;
  /** Empty if it isn't unique, or if several elements share the row and it isn't a row of a list or table. */
  stableText: string;
  name: string;
  /** The texts that the fewest other rows have. Empty if they can belong to different elements of the row. */
  rareTexts: readonly string[];
  /** Whether no other row has these texts. */
  hasOwnName: boolean;
  /** The first rare text of each row with an element of the same kind and text, without measurements. */
  allNames: readonly string[];
  /** Whether the row contains only texts that the next or previous row has as well. */
  hasOnlySharedTexts: boolean;
}

/** Returns the number of levels in the DOM tree from an element up to its row, or to the calendar of a day. */
export function getRowHeight(element: Element, text: string): number {
  const isDay = /^\d{1,2}$/.test(text) && readDaysOfCalendarAroundElement(element) !== '';
  const isRow = (box: Element) => box.matches(isDay ? CALENDARS : ROWS);
  return Math.max(0, getElementAndAncestors(element).findIndex(isRow));
}

function partsOf(elements: readonly Element[], height: number): Set<Element> {
  const parts = new Set(elements.map((each) => getElementAndAncestors(each)[height] ?? each));
  return parts.size > 1 ? parts : partsOf(elements, height - 1);
}

/** Returns the row of each element: its ancestor `height` levels up. Each row is named after its least common text. */
export function readRows(elements: readonly Element[], height: number): Map<Element, Row> {
  const boxOf = (element: Element) =>
    getElementAndAncestors(element)[height] ?? document.documentElement;
  const boxes = Array.from(Map.groupBy(elements, boxOf), ([box, group]) => {
    const month = height > 0 && box.matches(CALENDARS) ? readDaysOfCalendarAroundElement(box) : '';
    if (height === 0 || month)
      return { box, group, text: month, stable: month, names: [] as string[], isRow: true };
    const row = box.matches(MARKED_DETAILS) ? [box.previousElementSibling as Element, box] : [box];
    const readTexts = (without?: Set<Element>) =>
      row.flatMap((each) => collectDistinctTexts(each, without));
    const texts = readTexts();
    const lists = group[0]?.closest(LISTS) ? [] : [...box.querySelectorAll(LISTS)];
    const stableTexts = lists.length > 0 ? readTexts(new Set(lists)).filter(Boolean) : texts;
    const names = group.length > 1 ? readTexts(partsOf(group, height - 1)) : stableTexts;
    const stable = withoutMeasurements(stableTexts.join('\n'));
    return { box, group, text: texts.join('\n'), stable, names, isRow: box.matches(ROWS) };
  });
  const counts = countAll(boxes.flatMap(({ names }) => names.filter(Boolean)));
  const rows = new Map<Element, Row>();
  const allNames: string[] = [];
  for (const [index, { box, group, text, stable, names, isRow }] of boxes.entries()) {
    const lowest = Math.min(boxes.length - 1, ...names.flatMap((each) => counts.get(each) ?? []));
    const rare = names.filter((each) => counts.get(each) === lowest);
    // Texts with measurements change often, so they are only used if the row has no other rare text.
    const lasting = rare.filter((each) => withoutMeasurements(each) === each);
    // The same applies to amounts, such as the “2” next to a “+” button, if the row has a name.
    const named = lasting.filter((each) => !/^\d{1,2}$/.test(each));
    const hasName = named.some((each) => /\p{L}/u.test(each));
    const rarest = hasName ? named : lasting.length > 0 ? lasting : rare;
    const textsBetween = isRow ? [] : names.slice(names.indexOf(''), names.lastIndexOf(''));
    const isMixed = new Set(rarest.map((each) => textsBetween.includes(each))).size > 1;
    const rareTexts = isMixed ? [] : rarest;
    const hasOwnName = lowest === 1 && rareTexts.length > 0;
    const name = rareTexts.find((each) => /\p{L}{3}/u.test(each)) ?? rareTexts.join(' ');
    allNames.push(withoutMeasurements(rareTexts[0] ?? ''));
    // The first row of a list often just lacks a button, such as “Move up”. This doesn't identify the row.
    const hasOnlySharedTexts =
      lowest > 1 &&
      names.length > 0 &&
      [boxes[index - 1], boxes[index + 1]].some(
        (neighbor) =>
          neighbor &&
          !isWithin(box, neighbor.box) &&
          names.every((each) => neighbor.names.includes(each)),
      );
    for (const [place, element] of group.entries()) {
      const position = `${place + 1}/${group.length} `;
      const texts = [position + withoutSmallNumbers(text), position + text];
      const stableText = isRow || group.length === 1 ? position + stable : '';
      rows.set(element, {
        texts,
        stableText,
        name,
        rareTexts,
        hasOwnName,
        allNames,
        hasOnlySharedTexts,
      });
    }
  }
  const uses = countAll([...rows.values()].flatMap(({ texts }) => [...new Set(texts)]));
  const stableUses = countAll([...rows.values()].map(({ stableText }) => stableText));
  for (const row of rows.values()) {
    if (!row.hasOnlySharedTexts) row.uniqueText = row.texts.find((each) => uses.get(each) === 1);
    if (row.hasOnlySharedTexts || stableUses.get(row.stableText) !== 1) row.stableText = '';
  }
  return rows;
}

/** Returns the texts of the first items in a list, without measurements. */
export const readFirstItems = (list: Element): string[] =>
  [...list.querySelectorAll(ROWS)]
    .slice(0, MAX_ITEMS)
    .map((item) => withoutMeasurements(collectDistinctTexts(item).join('\n')));

/** Returns whether some rows are gone and others are new, as when a table shows its next page. */
export function areRowsReplaced(before: readonly string[], after: readonly string[]): boolean {
  const [all, current] = [new Set(before), new Set(after)];
  return before.some((each) => !current.has(each)) && after.some((each) => !all.has(each));
}
