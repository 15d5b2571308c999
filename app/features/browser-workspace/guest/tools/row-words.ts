import { childrenOf, renderedParent } from './page-tree';
import { FIELD, wordsOf, writtenTexts } from './written-words';

/** The row of an element: the largest box around it that holds none of those that say the same. */
export interface Row {
  element: Element;
  box: Element;
  /** How many boxes it is above the element. */
  height: number;
  texts: string[];
  /** Others that say the same stand in it, as a switch beside a checkbox. */
  isShared?: true;
}

const isField = (text: string) => text.startsWith(FIELD);
/** Many pages number the fields of their rows. */
const withoutFields = ({ texts }: Row) => texts.filter((text) => !isField(text));

const FORMS = {
  /** "12 s ago" is another one soon, and "Order 1001" is not. */
  'without short numbers': ({ texts }: Row) =>
    texts.map((text) => text.replace(/(?<!\d)\d{1,2}(?!\d)/g, '#')),
  'as written': withoutFields,
  /** The days of a calendar say nothing else. */
  'with the element': (row: Row) => [...withoutFields(row), wordsOf(row.element)],
  /** "Choose a month" also says which it is now. */
  'by itself': ({ element }: Row) => writtenTexts([element], NOTHING),
};

/** What sets a row apart from the others. */
export interface RowWords {
  height: number;
  isShared?: true;
  form: keyof typeof FORMS;
  /** No other row has one of these, or else none has them all and lacks what this one does. */
  own: string[];
  /** Two people are called so, and only the other one is an "Admin". */
  lacked?: string[];
  all: string[];
  /** As one would call it. */
  name: string;
}

/** Groups lie in groups themselves. */
const MOST_GROUPS = 4;
/** Of many texts one may have changed; of few, each may be the name. */
const MOST_MISSING = 1 / 5;
/** An avatar has two letters. */
export const A_WORD = /\p{L}{3}/u;
/** No short number, of which lists have many. */
const A_NAME = /\p{L}|\d{3}/u;
const NOTHING: ReadonlySet<Node> = new Set();

function middleOf(node: Node): number {
  const range = document.createRange();
  range.selectNode(node);
  const { top, height } = range.getBoundingClientRect();
  return height > 0 ? top + height / 2 : Number.NaN;
}

/** Some lists have no box for a row: it is what stands beside each element, or else above it. */
function textsWithoutBoxes(boxes: readonly Element[], held: ReadonlyMap<Node, number>): string[][] {
  const siblingsOf = (box: Element) => {
    const parent = renderedParent(box);
    return parent ? Array.from(childrenOf(parent)) : [];
  };
  const beside = boxes.map((box) => {
    const { top, bottom } = box.getBoundingClientRect();
    const isBeside = (node: Node) => middleOf(node) > top && middleOf(node) < bottom;
    return writtenTexts(
      siblingsOf(box).filter((node) => !held.has(node) && isBeside(node)),
      NOTHING,
    );
  });
  if (beside.every(({ length }) => length > 0)) return beside;
  const above = boxes.map((box) => {
    const siblings = siblingsOf(box);
    const end = siblings.indexOf(box);
    const start = siblings.findLastIndex((node, at) => at < end && held.has(node)) + 1;
    return siblings.slice(start, end).flatMap((node) => writtenTexts([node], NOTHING));
  });
  // Above the first row there is also what stands above the list.
  const common = Math.min(...above.map(({ length }) => length));
  return above.map((texts) => texts.slice(texts.length - common));
}

/** How many of the elements each box holds. */
function countHeld(elements: readonly Element[]): Map<Node, number> {
  const held = new Map<Node, number>();
  for (const element of elements) {
    for (let box: Element | null = element; box; box = renderedParent(box)) {
      held.set(box, (held.get(box) ?? 0) + 1);
    }
  }
  return held;
}

export function rowsOf(
  elements: readonly Element[],
  without = NOTHING,
  mostHeight = Number.POSITIVE_INFINITY,
): Row[] {
  const held = countHeld(elements);
  const rows = elements.map((element) => {
    let box = element;
    let height = 0;
    for (let next = renderedParent(box); next && height < mostHeight; next = renderedParent(next)) {
      if (held.get(next) !== 1) break;
      box = next;
      height++;
    }
    return { element, box, height, texts: writtenTexts([box], new Set([...without, element])) };
  });
  if (rows.some(({ texts }) => texts.length > 0)) return rows;
  const texts = textsWithoutBoxes(
    rows.map(({ box }) => box),
    held,
  );
  return rows.map((row, at) => ({ ...row, texts: texts[at] ?? [] }));
}

/** Reads each box once. */
function textReader(without: ReadonlySet<Node>) {
  const known = new Map<Element, string[]>();
  return (box: Element) => {
    const texts = known.get(box) ?? writtenTexts([box], without);
    known.set(box, texts);
    return texts;
  };
}

/** All elements of a look ask for the same ones. */
const sharedBy = new WeakMap<readonly Row[], Row[] | null>();

function sharedRows(rows: readonly Row[]): Row[] | null {
  const known = sharedBy.get(rows);
  if (known !== undefined) return known;
  const shared = findSharedRows(rows);
  sharedBy.set(rows, shared);
  return shared;
}

/** The next larger boxes, each with some of the others; null when there are none. */
function findSharedRows(rows: readonly Row[]): Row[] | null {
  const elements = rows.map(({ element }) => element);
  const held = countHeld(elements);
  const textsIn = textReader(new Set(elements));
  let isLarger = false;
  const larger = rows.map((row): Row => {
    let { box, height } = row;
    const count = held.get(renderedParent(box) ?? box) as number;
    if (count === rows.length) return row;
    for (let next = renderedParent(box); next && held.get(next) === count; ) {
      box = next;
      height++;
      next = renderedParent(box);
    }
    isLarger = true;
    return { element: row.element, box, height, texts: textsIn(box), isShared: true };
  });
  return isLarger ? larger : null;
}

/** Where they stand now. */
function sharedRowsAt(elements: readonly Element[], mostHeight: number): Row[] {
  const textsIn = textReader(new Set(elements));
  return elements.map((element) => {
    let box = element;
    let height = 0;
    for (let next = renderedParent(box); next && height < mostHeight; next = renderedParent(next)) {
      box = next;
      height++;
    }
    return { element, box, height, texts: textsIn(box), isShared: true };
  });
}

function compare(row: Row, rows: readonly Row[], form: keyof typeof FORMS) {
  const textsIn = FORMS[form];
  const all = textsIn(row);
  const same: Row[] = [];
  const others: string[][] = [];
  const counts = new Map<string, number>();
  for (const other of rows) {
    const texts = textsIn(other);
    const isSame =
      texts.every((text) => all.includes(text)) && all.every((text) => texts.includes(text));
    if (isSame) {
      same.push(other);
      continue;
    }
    others.push(texts);
    for (const text of new Set(texts)) counts.set(text, (counts.get(text) ?? 0) + 1);
  }
  const unique = all.filter((text) => !counts.has(text));
  const fields = unique.filter(isField);
  const some =
    unique.length > 0 ? unique : all.filter((text) => counts.get(text) !== others.length);
  const own = fields.length > 0 ? fields : some;
  const lacked = (unique.length > 0 || own.length === 0 ? [] : others)
    .filter((texts) => own.every((text) => texts.includes(text)))
    .flatMap((texts) => texts.filter((text) => !all.includes(text)));
  const name = (unique.find((text) => A_WORD.test(text)) ?? some.join(' ')).replaceAll(FIELD, '');
  const { height, isShared } = row;
  const more = { ...(isShared && { isShared }), ...(lacked.length > 0 && { lacked }) };
  return { words: { height, ...more, form, own, all, name }, same };
}

/** In the form in which the fewest others have the same words. */
function setApart(row: Row, rows: readonly Row[]) {
  let best = compare(row, rows, 'without short numbers');
  for (const form of ['as written', 'with the element'] as const) {
    if (best.same.length === 1) break;
    const next = compare(row, rows, form);
    if (next.same.length < best.same.length) best = next;
  }
  // The days of a month are soon those of another one.
  if (best.words.own.some((text) => A_NAME.test(text))) return best;
  const alone = compare(row, rows, 'by itself');
  return alone.same.length === 1 && A_NAME.test(alone.words.own.join()) ? alone : best;
}

/** The words of an element's row, then of the group in which the row lies, until no other has them. */
export function wordsThatSetApart(element: Element, rows: readonly Row[]) {
  const words: RowWords[] = [];
  const inner = new Set<Node>();
  let others = rows;
  while (others.length > 1 && words.length < MOST_GROUPS) {
    const row = others.find((each) => each.element === element);
    const apart = row && setApart(row, others);
    if (!apart) break;
    if (apart.same.length === others.length) {
      const larger = sharedRows(others);
      if (!larger) break;
      others = larger;
      continue;
    }
    words.push(apart.words);
    for (const { box } of others) inner.add(box);
    const same = apart.same.map((each) => each.element);
    others = same.length > 1 ? rowsOf(same, inner) : apart.same;
  }
  return { words, same: others.map((each) => each.element) };
}

export const SEMANTIC_ROWS = 'li,tr,[role=row],[role=listitem]';

/** What is the only one of its kind now may belong to another row soon. */
export function wordsOfLoneRow(element: Element): RowWords[] {
  const box = element.parentElement?.closest(SEMANTIC_ROWS);
  const isLone = [...(box?.parentElement?.children ?? [])].every(
    (each) => each === box || each.localName !== box?.localName,
  );
  if (!box || !isLone) return [];
  let height = 0;
  for (let each: Element | null = element; each && each !== box; each = renderedParent(each))
    height++;
  const form = 'without short numbers';
  const all = FORMS[form]({ element, box, height, texts: writtenTexts([box], new Set([element])) });
  return all.length > 0 ? [{ height, form, own: all, all, name: '' }] : [];
}

function fits(texts: readonly string[], { own, all, lacked = [] }: RowWords): boolean {
  if (own.length === 0) return texts.length === all.length;
  if (lacked.some((text) => texts.includes(text))) return false;
  return own.filter((text) => !texts.includes(text)).length <= own.length * MOST_MISSING;
}

function likeness(texts: readonly string[], { all }: RowWords): number {
  // Without their numbers some texts are the same.
  const [one, other] = [new Set(texts), new Set(all)];
  const shared = [...other].filter((text) => one.has(text)).length;
  return (shared + 1) / (one.size + other.size - shared + 1);
}

const rowsAt = (elements: readonly Element[], { isShared, height }: RowWords): Row[] =>
  isShared ? sharedRowsAt(elements, height) : rowsOf(elements, NOTHING, height);

/** Those whose rows have the words, and aren't more like one of the other rows. */
export function withWords(
  elements: readonly Element[],
  words: RowWords,
  others: readonly RowWords[] = [],
): Element[] {
  const textsIn = FORMS[words.form];
  return rowsAt(elements, words)
    .filter((row) => {
      const texts = textsIn(row);
      const isLikeOther = (other: RowWords) =>
        likeness(FORMS[other.form](row), other) > likeness(texts, words);
      return fits(texts, words) && !others.some(isLikeOther);
    })
    .map(({ element }) => element);
}
