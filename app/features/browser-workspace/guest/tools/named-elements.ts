import type { ElementQuery } from '../../contract/page-tools';
import { findAll } from './engine';
import { labelsOf } from './fields';
import { isOtherList, type ListRecord, ListRecords, withFollowing } from './list-record';
import { isOtherRecord, type NumberRecord, recordOf } from './number-record';
import { allNamed } from './page-tree';
import {
  type Row,
  type RowWords,
  rowsOf,
  withWords,
  wordsOfLoneRow,
  wordsThatSetApart,
} from './row-words';
import { wordsOf } from './written-words';

interface Named {
  element?: WeakRef<Element>;
  kind: string;
  /** What it says, without numbers. */
  words: string;
  /** Of its row, of the group in which that lies, and so on. */
  rows: RowWords[];
  /** Which one it is of those that no words set apart. */
  place: { index: number; count: number };
  record: NumberRecord;
  list: ListRecord;
  /** What the agent has been told that it says now, or stands for. */
  told?: string;
  /** A number is a day of another month by now. */
  other?: string;
  /** The agent has read of it on the page before, and not looked at this one yet. */
  isElsewhere?: true;
}

interface Look {
  address: string;
  names: [string, Named][];
}

declare global {
  // Agents' tools share it with what lets the user mark things.
  var __vostrelNamed: Map<string, Named> | undefined;
}

/**
 * What agents have read of, and users have marked. Selectors count: when a banner or a row goes, they
 * lead to a neighbour.
 */
const named = globalThis.__vostrelNamed ?? new Map<string, Named>();
globalThis.__vostrelNamed = named;
const MOST_NAMED = 1000;
const MOST_ALIKE = 500;
/** Comparing more of them would take longer than agents wait: their own words must do. */
const MOST_COMPARED = 5000;

/** "button >> nth=2" is how agents write the third of several. */
function keyOf({ selector, index }: ElementQuery): string {
  const [, start = selector, nth] = /^(.*) >> nth=(\d+)$/.exec(selector) ?? [];
  return `${index ?? nth ?? ''} ${start.replace(/^css=/, '')}`;
}

const isSameThing = (one: Named, other: Named) =>
  one.words === other.words &&
  one.rows.length === other.rows.length &&
  one.rows.every(({ name }, at) => name === other.rows[at]?.name);

/** A selector that means nothing else yet: agents also use what they have read some looks ago. */
function selectorFor(query: ElementQuery, element: Named): string {
  let { selector } = query;
  for (let round = 1; ; round++) {
    const known = named.get(keyOf({ ...query, selector }));
    if (!known || isSameThing(known, element)) return selector;
    // No element is called so.
    selector = query.selector.replace(/( >> nth=\d+)?$/, `:not(x${round})$1`);
  }
}

/** An id needs no words where nothing else says the same. Lists number theirs, and show other things in them. */
const isId = (selector: string) => /^(css=)?(#|\[data-testid=)[^\s>\d]+$/.test(selector);

/** "Like (3)" is "Like (4)" when it was pressed, and "Delete order 1002" deletes another one than 1001. */
const withoutNumbers = (words: string) =>
  words.replace(/\s*(?:\(\d+\)|(?<!\d)\d{1,3}(?!\d))/g, '').trim();

/** In a row of pages: what says "Page 1" while that is shown is another than "Page 5", which says so later. */
const isCurrentNumber = (element: Element) =>
  element.matches('[aria-current]') && /^\s*\d+\s*$/.test(element.textContent);

const CONTROLS = 'a,button,input,select,textarea';

/** Pages have thousands of boxes, and only a few of them are used as something else. */
const kindOf = (element: Element) =>
  element.matches(CONTROLS)
    ? element.localName
    : [element.localName, element.role, element.hasAttribute('tabindex')].join(' ');

const allOf = (kind: string) =>
  allNamed(kind.split(' ')[0] as string).filter((each) => kindOf(each) === kind);

const isShown = (element: Element) =>
  [element, ...labelsOf(element)].some((each) =>
    each.checkVisibility({ visibilityProperty: true }),
  );

/** The days of a calendar say nothing but numbers, and so do the links of an endless list. */
const isSaying = (element: Element, words: string) => {
  const said = wordsOf(element);
  return said === words || withoutNumbers(said) === words;
};

const addressOf = ({ origin, pathname }: Location) => origin + pathname;

/** A page may have called itself something else since it was read, and is still the same. */
const isReloaded = () =>
  performance
    .getEntriesByType('navigation')
    .some((entry) => entry instanceof PerformanceNavigationTiming && entry.type === 'reload');

/** Many pages are loaded again with each press. On another one the same selectors mean other things. */
export function recallNames(texts: readonly string[]): void {
  const looks = texts.map((text) => JSON.parse(text) as Look);
  const isSamePage = isReloaded();
  const isHere = ({ address }: Look) => isSamePage || address === addressOf(location);
  const last = looks.at(-1);
  if (last && !isHere(last)) {
    const elsewhere = looks.filter((look) => !isHere(look)).flatMap(({ names }) => names);
    for (const [key, known] of elsewhere) named.set(key, { ...known, isElsewhere: true });
  }
  for (const [key, known] of looks.filter(isHere).flatMap(({ names }) => names)) {
    named.set(key, known);
  }
}

/** The agent reads this page. */
export function forgetOtherPages(): void {
  for (const [key, { isElsewhere }] of named) if (isElsewhere) named.delete(key);
}

/** Notes what agents read of, for one look at the page. */
export class ElementNames {
  private readonly noted = new Map<string, Named>();
  /** By their kinds, then by what they say. */
  private readonly elements = new Map<string, Map<string, Element[]>>();
  private readonly rows = new Map<Element[], Row[]>();
  private readonly lists = new ListRecords();

  /** Answers how one would call its row, where others say the same, and the selector to tell. */
  note(query: ElementQuery, element: Element): { row: string; selector: string } {
    const known = this.describe(element);
    const selector = selectorFor(query, known);
    const key = keyOf({ ...query, selector });
    this.noted.set(key, known);
    named.delete(key);
    named.set(key, { ...known, element: new WeakRef(element) });
    const [oldest = ''] = named.keys();
    if (named.size > MOST_NAMED) named.delete(oldest);
    const said = wordsOf(element);
    const names = known.rows.map(({ name }) => name).filter((name) => !said.includes(name));
    // The other days of a week say nothing about one that tells its date.
    const isNamed = names.some((name) => /\p{L}/u.test(name)) || !this.isUnique(element);
    return { row: isNamed ? names.join(', ') : '', selector };
  }

  describe(element: Element): Named {
    const kind = kindOf(element);
    const said = wordsOf(element);
    const plain = isCurrentNumber(element) ? said : withoutNumbers(said);
    const { length } = this.saying(kind, plain);
    // Of a calendar there may be but one day that says nothing else.
    const isPlain = length > (plain ? 0 : 1) && length <= MOST_ALIKE;
    const words = isPlain ? plain : said;
    const rows = this.rowsOf(this.saying(kind, words));
    const { words: rowWords, same } = wordsThatSetApart(element, rows);
    return {
      kind,
      words,
      rows: rows.length > 1 ? rowWords : wordsOfLoneRow(element),
      place: { index: Math.max(0, same.indexOf(element)), count: same.length || 1 },
      record: recordOf(element),
      list: this.lists.of(element, rows),
    };
  }

  write = (): string => JSON.stringify({ address: addressOf(location), names: [...this.noted] });

  private isUnique = (element: Element): boolean =>
    this.saying(kindOf(element), wordsOf(element)).length === 1;

  private saying(kind: string, words: string): Element[] {
    let byWords = this.elements.get(kind);
    if (!byWords) {
      byWords = new Map();
      this.elements.set(kind, byWords);
      const all = allOf(kind);
      for (const element of all.length > MOST_COMPARED ? [] : all) {
        const said = wordsOf(element);
        for (const each of new Set([said, withoutNumbers(said)])) {
          const others = byWords.get(each);
          if (others) others.push(element);
          else byWords.set(each, [element]);
        }
      }
    }
    return byWords.get(words) ?? [];
  }

  private rowsOf(elements: Element[]): Row[] {
    if (elements.length < 2) return [];
    const known = this.rows.get(elements) ?? rowsOf(elements.filter(isShown));
    this.rows.set(elements, known);
    return known;
  }
}

/** "Follow" says "Following" when it was pressed. Lists also show other things in the same elements. */
function findRenamed({ element, kind, words, rows }: Named): Element | null {
  const former = element?.deref();
  if (!former?.isConnected || isSaying(former, words)) return null;
  const isOther = (each: Named) =>
    each.kind === kind && isSaying(former, each.words) && each.element?.deref() !== former;
  const isSame =
    rows.length > 0
      ? rows.every((row) => withWords([former], row).length > 0)
      : ![...named.values()].some(isOther);
  return isSame ? former : null;
}

/** Some buttons say of themselves that they have states, and their words may go with these. */
const WITH_STATES = '[aria-expanded],[aria-pressed],[aria-checked]';

/** They say what they hold, and lists grow as they are scrolled. */
const HOLDING = '[role=list],[role=listbox],[role=feed],[role=grid],[role=table],[role=tree]';

/** Others may do something else by now, as "Next" that says "Order": the agent has to know of it. */
const isMeant = (renamed: Element, { kind, told }: Named) =>
  renamed.matches(WITH_STATES) ||
  told === wordsOf(renamed) ||
  (renamed.matches(HOLDING) && allOf(kind).length === 1);

/** The agent was refused, and told why. */
export function noteRefusal(query: ElementQuery): void {
  const known = named.get(keyOf(query));
  if (!known) return;
  const renamed = findRenamed(known);
  known.told = renamed ? wordsOf(renamed) : known.other;
}

/** Why an element that an agent has read of is none that there is now. */
function explain({ words, rows, other }: Named, count: number, renamed: Element | null): string {
  const names = [words, ...rows.map(({ name }) => name)].filter(Boolean);
  const called = names.map((name) => `“${name}”`).join(' of ') || 'The element';
  const change = () => {
    if (renamed) return `says “${wordsOf(renamed)}” now`;
    if (other) return 'stands for something else now';
    return count > 0 ? "can't be told from others any more" : 'is no longer there';
  };
  const advice =
    renamed || other
      ? 'If you mean that, do the same again. Otherwise take a fresh snapshot, and use its locators.'
      : 'Take a fresh snapshot, and use its locators.';
  return `The page has changed since it was read: ${called} ${change()}. ${advice}`;
}

/** What sets it apart. */
const whatCounts = ({ kind, words, rows, place }: Named) =>
  JSON.stringify([kind, words, rows.map(({ height, own }) => [height, own]), place]);

function noteBeside({ list }: Named): void {
  const beside = new Set(list);
  for (const each of named.values()) each.list = withFollowing(each.list, beside);
}

/** Wherever it stands by now, or else why that can't be told. */
function findAgain(known: Named): Element | string {
  const { kind, words, rows, place, record, list } = known;
  const former = known.element?.deref();
  const names = new ElementNames();
  known.other = undefined;
  const isOther = (now: Named) => isOtherRecord(now.record, record) || isOtherList(now.list, list);
  // Libraries keep "Next" in each month, and show one of them.
  if (former?.isConnected && isShown(former)) {
    const now = names.describe(former);
    const isAlone = place.count === 1 && rows.length === 0 && isSaying(former, words);
    if (!isOther(now) && (isAlone || whatCounts(now) === whatCounts(known))) {
      noteBeside(now);
      return former;
    }
  }
  const saying = allOf(kind).filter((each) => isSaying(each, words));
  const shown = saying.filter(isShown);
  const twins = [...named.values()].filter(
    (each) => each !== known && each.kind === kind && each.words === words,
  );
  let found = shown.length > 0 ? shown : saying;
  for (const [round, row] of rows.entries()) {
    const isOther = ({ own }: RowWords) => !own.some((text) => row.own.includes(text));
    const others = round === 0 ? twins.flatMap((twin) => twin.rows.slice(0, 1)) : [];
    found = withWords(found, row, others.filter(isOther));
  }
  if (found.length !== place.count) {
    const renamed = findRenamed(known);
    return renamed && isMeant(renamed, known) ? renamed : explain(known, found.length, renamed);
  }
  const again = found.find((each) => each === former) ?? (found[place.index] as Element);
  const now = names.describe(again);
  if (isOtherList(now.list, list)) return explain(known, found.length, null);
  if (isOtherRecord(now.record, record)) {
    // Whoever turns a calendar may mean the day of the month that it shows by now.
    known.other = /^\d+$/.test(wordsOf(again)) ? JSON.stringify(now.record) : undefined;
    if (!known.other || known.told !== known.other) return explain(known, 0, null);
  }
  noteBeside(now);
  return again;
}

export interface Found {
  /** All that count as matches. */
  matches: Element[];
  /** Null where the query names no single element. */
  element: Element | null;
  /** Why an element that the agent has read of can't be found again. */
  lost: string;
}

/** What a query means: the element that the agent has read of, else what the selector finds. */
export function find(query: ElementQuery): Found {
  const matches = findAll(query.selector);
  const isUnclear = query.index === undefined && matches.length > 1;
  const element = (isUnclear ? null : matches[query.index ?? 0]) ?? null;
  const known = query.isToCome ? undefined : named.get(keyOf(query));
  const isAlone = known?.rows.length === 0 && known.place.count === 1;
  if (!known || (element && isAlone && isId(query.selector))) return { matches, element, lost: '' };
  const again = findAgain(known);
  return typeof again === 'string'
    ? { matches: [], element: null, lost: again }
    : { matches: [again], element: again, lost: '' };
}
