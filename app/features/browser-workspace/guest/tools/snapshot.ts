import type { PageReading } from '../../contract/page-tools';
import { readDaysOfCalendarAroundElement } from './calendars';
import { describeElementForAgent } from './describe-element';
import { collectDistinctTexts } from './element-texts';
import { getPageAutomationEngine } from './engine';
import { isField } from './fields';
import { ElementLocator } from './locate-element';
import { findOpenOverlays } from './open-layers';
import { getRenderedChildren, isWithin } from './page-tree';
import {
  discardElementReferencesFromPreviousPages,
  ElementIdentifier,
} from './remembered-elements';
import { findVisibleElementsInScrolledContainers } from './scrolled-parts';
import { getShortElementDescription } from './short-text';
import { IGNORED_ELEMENTS, Visibility } from './visibility';

const LIMITS = { max_bytes: 20_000, max_elements: 60, max_nodes: 10_000, extraction_ms: 150 };
const MAX_LISTING_MS = 600;
/** The minimum number of elements and texts that are read, even if this exceeds the time limit. Few pages have more. */
const MIN_NODES = 4000;
const MAX_ROOTS = 100;
const MAX_TEXT = 10_000;
const MAX_ENTRY_BYTES = 10_000;
/** The maximum size of the page's content. It is less than `max_bytes`, because the main process adds more data. */
const MAX_DOCUMENT_BYTES = 18_000;
const MIN_TEXT = 1000;

/**
 * Matches cells that may be the days of a calendar. Some libraries give the cells no role, and set `tabindex` on only
 * one of them.
 */
const DAY = '[role=grid] td:not([role],[tabindex],[aria-disabled=true])';

const LISTED = [
  DAY,
  'a[href],button,input,textarea,select,summary,[tabindex]',
  '[contenteditable]:not([contenteditable=false])',
  '[role]:not([role=presentation],[role=none])',
  '[aria-selected]',
  'h1,h2,h3,h4,h5,h6,img,label,[aria-live]',
].join();

/** Elements whose changes screen readers announce. Snapshots leave out empty ones, which libraries often create. */
const LIVE_REGIONS = '[aria-live],[role=alert],[role=log],[role=status]';

const PARTS_OF_TABLES = [
  DAY,
  '[role=cell],[role=gridcell],[role=row]:not([tabindex]),[role=rowgroup]:not([tabindex])',
].join();
const CONTROLS =
  'a[href],button,input,select,textarea,[tabindex],[role=button],[role=columnheader],[aria-selected]';
/** Matches the headers of table columns, except those that sort the table. */
const PLAIN_HEADERS = '[role=columnheader]:not([tabindex],[aria-sort])';

/**
 * Returns whether a part of a table contains nothing but controls, such as the days of a calendar. Such a part can be
 * left out, because the snapshot lists the controls themselves.
 */
function hasOnlyControls(part: Element): boolean {
  const controls = part.querySelectorAll(CONTROLS);
  return controls.length > 0 && !collectDistinctTexts(part, new Set(controls)).some(Boolean);
}

/**
 * Returns whether there are only controls below a column header, like "Mo" above the days of a calendar. Such a header
 * can be left out, because the days already include their weekday.
 */
function isAboveControls(header: Element): boolean {
  const rows = header.closest('[role=grid],[role=table]')?.querySelectorAll('[role=row],tr') ?? [];
  const others = [...rows].filter((row) => !row.querySelector('[role=columnheader],th'));
  return others.length > 0 && others.every(hasOnlyControls);
}

const encoder = new TextEncoder();
const bytesOf = (value: unknown) => encoder.encode(JSON.stringify(value)).length;

/** Reads a page within certain limits, and leaves out whatever exceeds them. */
class PageReader {
  private startedAt = performance.now();
  private readonly visibility = new Visibility();
  private readonly visited = new Set<Node>();
  private readonly listed: Element[] = [];
  private readonly entries: object[] = [];
  private readonly identifier = new ElementIdentifier();
  private steps = 0;
  private text = '';
  isTruncated = false;
  private hasFrames = false;

  read(scope: string, first: readonly Element[] = []): PageReading {
    const roots = getPageAutomationEngine().querySelectorAll(
      getPageAutomationEngine().parseSelector(`css=${scope}`),
      document,
    );
    if (roots.length > MAX_ROOTS) this.isTruncated = true;
    const shown = roots.slice(0, MAX_ROOTS);
    // Reads open dialogs and menus first, so that they're in the snapshot even if a size or time limit cuts it short.
    const before = [...findOpenOverlays(), ...first].filter((part) =>
      shown.some((root) => isWithin(part, root)),
    );
    // The timeout excludes the search for open dialogs and menus, which can be slow on large pages.
    this.startedAt = performance.now();
    this.walk([...before, ...shown]);
    this.describeListedElements();
    return { page: this.write(), names: this.identifier.save() };
  }

  private get elapsedMs(): number {
    return performance.now() - this.startedAt;
  }

  /**
   * Returns whether the time limit is exceeded. The first `MIN_NODES` elements and texts are always read, so that most
   * pages are complete even if the computer is busy.
   */
  private isTimeOver = (ms: number) => this.steps > MIN_NODES && this.elapsedMs > ms;

  private walk(roots: Element[]): void {
    const stack: Node[] = roots.reverse();
    for (let node = stack.pop(); node; node = stack.pop()) {
      if (++this.steps > LIMITS.max_nodes || this.isTimeOver(LIMITS.extraction_ms)) {
        this.isTruncated = true;
        return;
      }
      if (this.visited.has(node)) continue;
      this.visited.add(node);
      if (node instanceof Text) this.readText(node);
      if (!(node instanceof Element) || !this.readElement(node)) continue;
      const children = getRenderedChildren(node);
      const room = LIMITS.max_nodes - stack.length;
      if (children.length > room) this.isTruncated = true;
      for (let childIndex = Math.min(children.length, room) - 1; childIndex >= 0; childIndex--) {
        stack.push(children[childIndex] as Node);
      }
    }
  }

  private readText(node: Text): void {
    const room = MAX_TEXT - this.text.length;
    if (room <= 0) {
      this.isTruncated = true;
      return;
    }
    const range = document.createRange();
    range.selectNodeContents(node);
    if (range.getClientRects().length === 0 || !this.visibility.isTextVisible(node)) return;
    const words = node.data.slice(0, room).replace(/\s+/g, ' ').trim();
    if (words) this.text += (this.text && '\n') + words;
    if (node.data.length > room) this.isTruncated = true;
  }

  /** Lists an element if it is useful to agents. Returns false if its content must be skipped. */
  private readElement(element: Element): boolean {
    if (element.matches(IGNORED_ELEMENTS) || !this.visibility.isRendered(element)) return false;
    if (element instanceof HTMLIFrameElement) {
      this.hasFrames ||= this.visibility.renderedBranch(element);
      return false;
    }
    const listed = this.findElementToList(element);
    if (listed && !this.listed.includes(listed)) {
      if (this.listed.length < LIMITS.max_elements) this.listed.push(listed);
      else this.isTruncated = true;
    }
    return true;
  }

  private findElementToList(element: Element): Element | null {
    if (!element.matches(LISTED) || !this.visibility.visibleElement(element)) return null;
    if (element.matches(PARTS_OF_TABLES) && hasOnlyControls(element)) return null;
    if (element.matches(DAY) && !readDaysOfCalendarAroundElement(element)) return null;
    if (element.matches(PLAIN_HEADERS) && isAboveControls(element)) return null;
    // Skips hidden fields, which libraries create for their own use.
    if (isField(element) && element.ariaHidden === 'true') return null;
    if (element.matches(LIVE_REGIONS) && !getShortElementDescription(element, this.visibility))
      return null;
    const field = element instanceof HTMLLabelElement ? element.control : null;
    if (!field || !isField(field)) return element;
    return this.visibility.visibleElement(field) ? null : field;
  }

  private describeListedElements(): void {
    const locator = new ElementLocator();
    const endsAt = this.elapsedMs + MAX_LISTING_MS;
    const isLarge = document.getElementsByTagName('*').length > LIMITS.max_nodes;
    const descriptions = this.listed.flatMap((element) => {
      if (this.isTimeOver(endsAt)) {
        this.isTruncated = true;
        return [];
      }
      const located = locator.locate(element, isLarge || this.isTimeOver(LIMITS.extraction_ms));
      return located ? [{ element, located }] : [];
    });
    let bytes = 0;
    for (const { element, located } of descriptions) {
      const index = located.count > 1 ? located.index : undefined;
      const { row, selector } = this.identifier.remember(
        { selector: located.selector, index },
        element,
      );
      const entry = describeElementForAgent(
        element,
        { ...located, selector },
        row,
        this.visibility,
      );
      const size = entry === 'too-long' ? Number.POSITIVE_INFINITY : bytesOf(entry);
      if (entry === 'too-long' || bytes + size > MAX_ENTRY_BYTES) {
        this.isTruncated = true;
        continue;
      }
      bytes += size;
      this.entries.push(entry);
    }
  }

  private write(): string {
    const page = {
      url: document.URL.slice(0, 2000),
      title: document.title.slice(0, 300),
      loading: document.readyState !== 'complete',
      visible_text: this.text,
      elements: this.entries,
      truncated: this.isTruncated,
      diagnostics: this.hasFrames
        ? ['Child frames omitted; observation and locators target the main frame.']
        : [],
      limits: LIMITS,
    };
    while (bytesOf(page) > MAX_DOCUMENT_BYTES) {
      page.truncated = true;
      const { length } = page.visible_text;
      if (length > MIN_TEXT) page.visible_text = page.visible_text.slice(0, length * 0.8);
      else if (page.elements.pop() === undefined) break;
    }
    return JSON.stringify(page);
  }
}

export function snapshot(scope: string): PageReading {
  // Forces a pending layout now. Otherwise, the layout would use up part of the time limit for reading the page.
  document.documentElement.getBoundingClientRect();
  discardElementReferencesFromPreviousPages();
  const reader = new PageReader();
  const reading = reader.read(scope || 'body');
  const parts = reader.isTruncated ? findVisibleElementsInScrolledContainers() : [];
  return parts.length > 0 ? new PageReader().read(scope || 'body', parts) : reading;
}
