/**
 * Recognizes lists whose rows are only numbered, as in “Guest 1” and “Guest 2”. A number alone doesn't identify a row,
 * because other rows get new numbers when a row is added, removed or moved.
 */
import type { Row } from './element-rows';
import { readFieldValues } from './entered-words';
import { getElementAndAncestors } from './page-tree';
import { isLastUsed } from './row-items';

export interface NumberedRow {
  /** The length of the numbered list that contains the row, or 0 if the row isn't numbered. */
  rowCount: number;
  /** The values of the fields in a numbered row. Empty if there are no fields, or if the row isn't numbered. */
  fieldValues: string;
}

const NUMBER = /\d+/;
const withoutNumber = (text: string) => text.replace(NUMBER, '\n');

/** Elements whose texts are equal or differ only in a number. */
interface SimilarElements {
  elements: readonly Element[];
  /** The number of different texts if they count up from 0, 1 or 2. Otherwise 0. */
  rowCount: number;
}

type ElementsByText = ReadonlyMap<string, readonly Element[]>;

const similarElements = new WeakMap<object, Map<string, SimilarElements>>();

function countNumberedTexts(texts: readonly string[]): number {
  const numbers = texts.map((each) => Number(NUMBER.exec(each)?.[0]));
  const [first = 0] = numbers;
  // The “1” is missing if it's also an amount in other rows, because then it isn't a name.
  const isList = numbers.length > 1 && first <= 2;
  return isList && numbers.every((each, index) => each === first + index) ? numbers.length : 0;
}

/** Finds the elements whose text is similar. Reads all texts only once for each `source`. */
function findSimilarElements(
  text: string,
  source: object,
  readAll: () => ElementsByText,
): SimilarElements {
  let groups = similarElements.get(source);
  if (!groups) {
    groups = new Map();
    for (const [key, same] of Map.groupBy(readAll(), ([each]) => withoutNumber(each))) {
      const rowCount = countNumberedTexts(same.map(([each]) => each));
      groups.set(key, { elements: same.flatMap(([, elements]) => elements), rowCount });
    }
    similarElements.set(source, groups);
  }
  return groups.get(withoutNumber(text)) ?? { elements: [], rowCount: 0 };
}

/** Returns the largest part of the page that contains an element, but none of the similar ones. */
function findWholeRow(element: Element, similar: readonly Element[]): Element {
  const index = similar.indexOf(element);
  const neighbors = [similar[index - 1], similar[index + 1]].filter((each) => each !== undefined);
  const isRow = (each: Element) => !neighbors.some((neighbor) => each.contains(neighbor));
  return getElementAndAncestors(element).findLast(isRow) ?? element;
}

/**
 * Reads the row of an element if only a number identifies the row. The number can be in the row's name, as in “Guest 2”, or
 * in the element's own text, as in “Remove guest 2”.
 */
export function readNumberedRow(
  element: Element,
  text: string,
  elementsByText: ElementsByText,
  row: Row | undefined,
): NumberedRow {
  const similar = findSimilarElements(text, elementsByText, () => elementsByText);
  // A text without letters isn't a position: the “2” of a calendar or of a list of pages always means the same.
  let rowCount = /\p{L}/u.test(text) ? similar.rowCount : 0;
  // Names such as “web-1” aren't positions either.
  if (rowCount === 0 && row?.rareTexts.every((each) => /(?<![\p{L}\d-])\d/u.test(each))) {
    const readNames = () => new Map(row.allNames.map((name) => [name, []]));
    ({ rowCount } = findSimilarElements(row.rareTexts[0] ?? '', row.allNames, readNames));
  }
  const isNumbered = rowCount > 0;
  const fieldValues = isNumbered ? readFieldValues(findWholeRow(element, similar.elements)) : '';
  return { rowCount, fieldValues };
}

/** Returns whether a numbered element still belongs to the same row as in the snapshot, which contained `formerElement`. */
export function isSameNumberedRow(
  element: Element,
  { rowCount, fieldValues }: NumberedRow,
  formerElement: Element | undefined,
  formerRow: NumberedRow,
): boolean {
  const isSameLength = rowCount === formerRow.rowCount;
  if (element !== formerElement) return isSameLength && !formerElement?.isConnected;
  // The page may have reused the element for another row, which then has other values in its fields.
  const hasSameValues = fieldValues === formerRow.fieldValues;
  if (!isSameLength) return hasSameValues && fieldValues !== '';
  // A button such as “+” can change the values of its own row, and may be clicked several times.
  return hasSameValues || isLastUsed(element);
}
