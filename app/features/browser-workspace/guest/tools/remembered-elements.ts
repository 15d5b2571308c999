/**
 * Finds elements from earlier snapshots and annotations again after the page has changed. Identifies an element by its
 * own text and the text of the row that contains it, including the words in the row's text fields. If several rows share
 * the same text, uses a larger parent's text. Other text in the row may change as long as the row keeps its names, unless
 * the page now uses the element for another item. If a row has no name or only a number, its fields must keep their values.
 * Another element may only replace a removed one in a section with the same titles. Text that changes all the time leads to
 * a single refusal.
 */
import type { ElementQuery } from '../../contract/page-tools';
import { isInCalendarHeader } from './calendars';
import {
  areRowsReplaced,
  DETAILS,
  getRowHeight,
  LISTS,
  type Row,
  readFirstItems,
  readRows,
} from './element-rows';
import { findElementsBySelector } from './engine';
import { getLocatorKey, isPosition } from './locate-element';
import { getElementAndAncestors, isWithin } from './page-tree';
import {
  countUses,
  hasLiveText,
  hasSameName,
  hasSameWords,
  type Item,
  isInSameRow,
  isItemUnchanged,
  type RememberedRow,
  readItem,
} from './row-items';
import { type RememberedSections, SectionTitles } from './section-titles';
import { findVisibleElements, isVisible, kindOf, textOf } from './similar-elements';
import { isInSameUnnamedRow, readUnnamedRow } from './unnamed-rows';

interface RememberedElement extends RememberedRow, RememberedSections {
  /** The names of all rows with such an element, and the items of the lists in its row. Also missing after a reload. */
  neighbors?: { names: readonly string[]; listItems: readonly string[] };
  kind: string;
  text: string;
  fullRowText: string;
  /** The part of `rowText` that has to stay the same while the element itself is still on the page. */
  stableText: string;
  /** A short name for the row that contains the element. It is shown to the agent. */
  rowName: string;
  isFromOtherPage?: boolean;
}

type SavedSnapshot = { address: string; elements: [key: string, element: RememberedElement][] };

declare global {
  /** Must be global, because two scripts that are bundled separately share the remembered elements. */
  var __vostrelRememberedElements: Map<string, RememberedElement> | undefined;
}

const remembered = globalThis.__vostrelRememberedElements ?? new Map<string, RememberedElement>();
globalThis.__vostrelRememberedElements = remembered;
const MAX_REMEMBERED = 1000;

const getPath = (element: Element) =>
  getElementAndAncestors(element).map((each) => new WeakRef(each));

/** Returns a selector that no earlier snapshot has used for a different element. */
function chooseSelector(query: ElementQuery, { text, rowText }: RememberedElement, item: Item) {
  let { selector } = query;
  for (let round = 1; ; round++) {
    const known = remembered.get(getLocatorKey({ ...query, selector }));
    const isSame = known?.text === text && known.rowText === rowText;
    if (!known || (isSame && hasSameWords(item, known))) return selector;
    // This selector already identifies another element. Make it unique by adding a `:not()` that excludes nothing.
    selector = query.selector.replace(/( >> nth=\d+)?$/, `:not(x${round})$1`);
  }
}

/** Identifies elements by their texts, which it caches. Create a new instance whenever the page may have changed. */
export class ElementIdentifier {
  private readonly snapshot: SavedSnapshot['elements'] = [];
  private readonly elements: Record<string, Map<string, Element[]>> = {};
  private readonly rows: Record<string, Map<Element, Row>> = {};
  private readonly listItems = new Map<Element, string[]>();
  private readonly sectionTitles = new SectionTitles();

  remember(query: ElementQuery, element: Element): { selector: string; row: string } {
    const identified = this.identify(element);
    const item = readItem(element, identified);
    const selector = chooseSelector(query, identified, item);
    const key = getLocatorKey({ ...query, selector });
    this.snapshot.push([key, identified]);
    remembered.delete(key);
    const neighbors = this.readNeighbors(element, identified);
    const [path, useCount, readAt] = [getPath(element), countUses(), performance.now()];
    const listed: RememberedElement = { ...identified, path, neighbors, item, useCount, readAt };
    listed.unnamedRow = readUnnamedRow(element, listed, this.elementsOf(listed.kind));
    remembered.set(key, listed);
    const [oldest = ''] = remembered.keys();
    if (remembered.size > MAX_REMEMBERED) remembered.delete(oldest);
    return { selector, row: identified.rowName };
  }

  /** Returns the elements of the last snapshot as JSON, for `restorePageElementsFromSnapshots`. */
  save(): string {
    const address = location.origin + location.pathname;
    return JSON.stringify({ address, elements: this.snapshot } satisfies SavedSnapshot);
  }

  find(listed: RememberedElement, isWatched = false): Element | null {
    const former = listed.path?.[0]?.deref();
    const unchanged = former?.isConnected && textOf(former) === listed.text ? former : null;
    if (!listed.rowText) return unchanged;
    if (isWatched && unchanged && isInSameRow(unchanged, listed)) return unchanged;
    const isSame = unchanged && isVisible(unchanged) && isItemUnchanged(unchanged, listed);
    const found = isSame ? unchanged : this.findByText(listed, isWatched);
    if (!found || !this.hasSameValues(found, listed)) return null;
    const isUsed = listed.useCount !== countUses();
    return this.sectionTitles.areSame(found, listed, isUsed) ? found : null;
  }

  private hasSameValues(element: Element, listed: RememberedElement): boolean {
    if (!hasSameWords(readItem(element, listed), listed)) return false;
    return isInSameUnnamedRow(element, listed, () => this.elementsOf(listed.kind));
  }

  /** Finds an element although the text around it changes all the time. One of the rare texts in its row is enough. */
  findDespiteLiveText(listed: RememberedElement): Element | null {
    const former = listed.path?.[0]?.deref();
    const isSame = former?.isConnected && isVisible(former) && textOf(former) === listed.text;
    const isInRow = isSame && isInSameRow(former, listed, true);
    const found = isInRow ? former : this.findByText(listed, true, true);
    return found && this.hasSameValues(found, listed) ? found : null;
  }

  private findByText(listed: RememberedElement, isLenient: boolean, isLive = false) {
    const { kind, text, rowHeight, rowText, fullRowText, rareTexts, stableText } = listed;
    const path = listed.path?.map((each) => each.deref()) ?? [];
    const [former] = path;
    const rows = this.rowsAt(rowHeight, kind, text);
    const isSame = (each: Element) => {
      const texts = rows.get(each)?.texts;
      if (!texts?.includes(rowText)) return false;
      return texts.includes(fullRowText) || this.isForSameItem(each, listed);
    };
    const isSimilar = (each: Element) => {
      const row = rows.get(each);
      return hasSameName(row, listed) || (stableText && row?.stableText === stableText);
    };
    if (former && isSame(former)) return former;
    const isRenewed = (each: Element) => isSimilar(each) && this.isForSameItem(each, listed);
    if (former && isRenewed(former)) return former;
    if (former && rows.has(former) && isInCalendarHeader(former)) return former;
    // If the tool only waits, or if the text changes all the time, the row of a new element just needs one rare text.
    const same = [...rows.keys()].filter(
      (each) =>
        isSame(each) ||
        isRenewed(each) ||
        (isLenient && rareTexts.length > 0 && isInSameRow(each, listed, isLive)),
    );
    const [found = null] = same;
    // Nothing may replace a hidden element, and only an element in the same section may replace a removed one.
    // Otherwise, a field in a closed section would be confused with the same field in an open one.
    const place = former && isVisible(former) ? null : path.find((each) => each?.isConnected);
    if (found && place && !isWithin(found, place)) return null;
    const isOrdered = found && rowHeight > getRowHeight(found, text) && !rowText.startsWith('1/1 ');
    const isInDetails = found && getElementAndAncestors(found)[rowHeight]?.matches(DETAILS);
    return same.length > 1 || isOrdered || isInDetails ? null : found;
  }

  private identify(element: Element): RememberedElement {
    const [kind, text] = [kindOf(element), textOf(element)];
    const identified = {
      kind,
      text,
      rowHeight: 0,
      rowText: '',
      fullRowText: '',
      rareTexts: [] as readonly string[],
      hasOwnName: false,
      stableText: '',
      rowName: '',
      ...this.sectionTitles.readAll(element),
    };
    for (let rowHeight = getRowHeight(element, text); ; rowHeight++) {
      const row = this.rowsAt(rowHeight, kind, text).get(element);
      if (!row) return identified;
      const { uniqueText: rowText = '', stableText, name, rareTexts, hasOwnName } = row;
      const [shortRowText, fullRowText] = row.texts;
      const isAlone = shortRowText?.startsWith('1/1 ');
      if (!identified.rowName || isAlone) identified.rowName = name || identified.rowName;
      if (!identified.rowText || stableText)
        Object.assign(identified, {
          rowHeight,
          rowText,
          fullRowText,
          rareTexts,
          hasOwnName,
          stableText,
        });
      if (identified.rowText && (stableText || !isAlone)) return identified;
    }
  }

  /**
   * Returns whether an element still belongs to the same item after some text in its row has changed. If the page now also
   * shows other items or section titles, it may use the element for another item.
   */
  private isForSameItem(element: Element, listed: RememberedElement): boolean {
    if (!listed.neighbors || !isInSameRow(element, listed)) return false;
    if (this.sectionTitles.read(element) !== listed.sectionTitles) return false;
    const { names, listItems } = listed.neighbors;
    const current = this.readNeighbors(element, listed);
    const isSameList =
      listItems.length === 0 || listItems.some((each) => current.listItems.includes(each));
    return isSameList && !areRowsReplaced(names, current.names);
  }

  private readNeighbors(element: Element, { kind, text, rowHeight }: RememberedElement) {
    const names = this.rowsAt(rowHeight, kind, text).get(element)?.allNames ?? [];
    const row = element.closest(LISTS) ? null : getElementAndAncestors(element)[rowHeight];
    const listItems = Array.from(row?.querySelectorAll(LISTS) ?? [], (list) => {
      const items = this.listItems.get(list) ?? readFirstItems(list);
      this.listItems.set(list, items);
      return items;
    }).flat();
    return { names, listItems };
  }

  private elementsOf(kind: string): Map<string, Element[]> {
    this.elements[kind] ??= findVisibleElements(kind);
    return this.elements[kind];
  }

  private rowsAt(height: number, kind: string, text: string): Map<Element, Row> {
    const key = `${height} ${kind} ${text}`;
    this.rows[key] ??= readRows(this.elementsOf(kind).get(text) ?? [], height);
    return this.rows[key];
  }
}

export function restorePageElementsFromSnapshots(snapshotsAsJson: readonly string[]): void {
  const [entry] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  const isReloaded = entry?.type === 'reload';
  for (const snapshot of snapshotsAsJson) {
    const { address, elements } = JSON.parse(snapshot) as SavedSnapshot;
    const isFromOtherPage = !isReloaded && address !== location.origin + location.pathname;
    for (const [key, element] of elements) remembered.set(key, { ...element, isFromOtherPage });
  }
}

/** Forgets the elements of other pages, because their locators may match elements of the current page. */
export function discardElementReferencesFromPreviousPages(): void {
  for (const [key, { isFromOtherPage }] of remembered) if (isFromOtherPage) remembered.delete(key);
}

export interface FoundElements {
  matches: Element[];
  /** Null if the query matches no element, or if it matches several elements and doesn't specify an index. */
  element: Element | null;
  /** Why an element from an earlier snapshot can no longer be found. Otherwise empty. */
  lost: string;
}

/** If a snapshot listed an element under this locator, finds that element. Otherwise, finds all matching elements. */
export function findElements(query: ElementQuery): FoundElements {
  const listed =
    query.isToCome && !isPosition(query) ? undefined : remembered.get(getLocatorKey(query));
  if (!listed) {
    const matches = findElementsBySelector(query.selector);
    const isUnclear = query.index === undefined && matches.length > 1;
    return { matches, element: (isUnclear ? null : matches[query.index ?? 0]) ?? null, lost: '' };
  }
  const former = listed.path?.[0]?.deref();
  let element = query.isFound ? former : null;
  if (!element?.isConnected) {
    const identifier = new ElementIdentifier();
    element = identifier.find(listed, query.isWatched);
    if (!element && !query.isWatched && hasLiveText(listed))
      element = identifier.findDespiteLiveText(listed);
  }
  if (element) {
    listed.path = getPath(element);
    return { matches: [element], element, lost: '' };
  }
  const name = listed.text ? `“${listed.text}”` : `The ${listed.kind.split(' ')[0]} element`;
  const row = listed.rowName && ` of “${listed.rowName}”`;
  let state = 'is no longer on the page';
  if (former?.isConnected && textOf(former) === listed.text)
    state = isVisible(former) ? 'may now belong to another item' : 'is hidden';
  return { matches: [], element, lost: `${name}${row} ${state}. Take a fresh snapshot.` };
}
