/**
 * Recognizes rows without names, which are identified by the values of their fields. This includes rows that are only
 * numbered, as in “Guest 1” and “Guest 2”, because they get new numbers when a row is added, removed or moved.
 */
import { readFieldValues } from './entered-words';
import { getElementAndAncestors } from './page-tree';
import { isItemInUse, type RememberedRow } from './row-items';

/** A row that only has a position in its list, and maybe fields. */
export interface UnnamedRow {
  isNumbered: boolean;
  /** The values of the fields in the row. */
  values: string;
  /** The values of the fields in each row of the list. */
  allValues: readonly string[];
}

const NUMBER = /\d+/;
const withoutNumber = (text: string) => text.replace(NUMBER, '\n');

/** Elements whose texts are equal or differ only in a number. */
interface SimilarElements {
  elements: readonly Element[];
  /** Whether the numbers in their texts count up from 0, 1 or 2. */
  isNumbered: boolean;
  /** The values of the fields in each element's row. Missing until they are needed. */
  fieldValues?: readonly string[];
}

type ElementsByText = ReadonlyMap<string, readonly Element[]>;

const similarElements = new WeakMap<object, Map<string, SimilarElements>>();

function areNumbered(texts: readonly string[]): boolean {
  const numbers = texts.map((each) => Number(NUMBER.exec(each)?.[0]));
  const [first = 0] = numbers;
  // The “1” is missing if it's also an amount in other rows, because then it isn't a name.
  const isList = numbers.length > 1 && first <= 2;
  return isList && numbers.every((each, index) => each === first + index);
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
      const isNumbered = areNumbered(same.map(([each]) => each));
      groups.set(key, { elements: same.flatMap(([, elements]) => elements), isNumbered });
    }
    similarElements.set(source, groups);
  }
  return groups.get(withoutNumber(text)) ?? { elements: [], isNumbered: false };
}

/** Returns the largest part of the page that contains an element, but none of the similar ones. */
function findWholeRow(element: Element, similar: readonly Element[]): Element {
  const index = similar.indexOf(element);
  const neighbors = [similar[index - 1], similar[index + 1]].filter((each) => each !== undefined);
  const isRow = (each: Element) => !neighbors.some((neighbor) => each.contains(neighbor));
  return getElementAndAncestors(element).findLast(isRow) ?? element;
}

/** Returns the values of the fields in the row of each element. */
function readAllValues(similar: SimilarElements): readonly string[] {
  const { elements } = similar;
  similar.fieldValues ??= elements.map((each) => readFieldValues(findWholeRow(each, elements)));
  return similar.fieldValues;
}

interface ListedElement extends RememberedRow {
  text: string;
  stableText: string;
  neighbors?: { names: readonly string[] };
  path?: WeakRef<Element>[];
}

/**
 * Reads the row of an element if it has no name. The number of a row can be in its text, as in “Guest 2”, or in the element's
 * own text, as in “Remove guest 2”.
 */
export function readUnnamedRow(
  element: Element,
  { text, rareTexts, stableText, neighbors, item }: ListedElement,
  elementsByText: ElementsByText,
): UnnamedRow | undefined {
  const similar = findSimilarElements(text, elementsByText, () => elementsByText);
  // A text without letters isn't a position: the “2” of a calendar or of a list of pages always means the same.
  let isNumbered = /\p{L}/u.test(text) && similar.isNumbered;
  // Names such as “web-1” aren't positions either.
  if (!isNumbered && neighbors && rareTexts.every((each) => /(?<![\p{L}\d-])\d/u.test(each))) {
    const readNames = () => new Map(neighbors.names.map((name) => [name, []]));
    ({ isNumbered } = findSimilarElements(rareTexts[0] ?? '', neighbors.names, readNames));
  }
  const hasName = stableText && /\p{L}/u.test(rareTexts.join(' '));
  if (similar.elements.length < 2 || (hasName && !isNumbered)) return undefined;
  const allValues = readAllValues(similar);
  // A word that only this row's text fields contain is a name, too.
  const isOwn = (word: string) =>
    allValues.filter((each) => each.toLowerCase().includes(word)).length === 1;
  if (!isNumbered && item?.words.some(isOwn)) return undefined;
  const values = allValues[similar.elements.indexOf(element)] ?? '';
  return isNumbered || values ? { isNumbered, values, allValues } : undefined;
}

/** Returns whether an element still belongs to the same row as in the snapshot, if this row had no name. */
export function isInSameUnnamedRow(
  element: Element,
  listed: ListedElement,
  readElements: () => ElementsByText,
): boolean {
  const { text, path, unnamedRow: former } = listed;
  if (!former) return true;
  const elementsByText = readElements();
  const similar = findSimilarElements(text, elementsByText, () => elementsByText);
  const allValues = readAllValues(similar);
  const isSameLength = allValues.length === former.allValues.length;
  const formerElement = path?.[0]?.deref();
  if (element !== formerElement)
    return !former.isNumbered || (isSameLength && !formerElement?.isConnected);
  // The page may have reused the element for another row, which then has other values in its fields.
  if (allValues[similar.elements.indexOf(element)] === former.values)
    return isSameLength || former.values !== '';
  // A button such as “+” can change the values of its own row. If another row now has the former values, the row has moved.
  const count = (all: readonly string[]) => all.filter((each) => each === former.values).length;
  const isMoved = count(allValues) >= count(former.allValues);
  return isSameLength && !isMoved && isItemInUse(element, listed);
}
