import type { PageReading } from '../../contract/page-tools';
import { elementEntry } from './element-entry';
import { engine } from './engine';
import { isField } from './fields';
import { ElementLocator } from './locate-element';
import { openLayers } from './open-layers';
import { childrenOf, isWithin } from './page-tree';
import { partsInView } from './parts-in-view';
import { ElementIdentifier, forgetOtherPages, readMonth } from './remembered-elements';
import { shortText } from './short-text';
import { UNREAD, Visibility } from './visibility';
import { writtenTexts } from './written-words';

const LIMITS = { max_bytes: 20_000, max_elements: 60, max_nodes: 10_000, extraction_ms: 150 };
const MOST_LISTING_MS = 600;
/** With its texts. Few pages have more. */
const USUAL_NODES = 4000;
const MOST_ROOTS = 100;
const MOST_TEXT = 10_000;
const MOST_ENTRY_BYTES = 10_000;
/** The main process adds the rest. */
const MOST_DOCUMENT_BYTES = 18_000;
const LEAST_TEXT = 1000;

/** Of a library's days the keyboard may reach but one, and none has a role of its own. */
const DAY = '[role=grid] td:not([role],[tabindex],[aria-disabled=true])';

const LISTED = [
  DAY,
  'a[href],button,input,textarea,select,summary,[tabindex]',
  '[contenteditable]:not([contenteditable=false])',
  // What only arranges others would take their room.
  '[role]:not([role=presentation],[role=none])',
  // The options of some libraries have no role.
  '[aria-selected]',
  'h1,h2,h3,h4,h5,h6,img,label,[aria-live]',
].join();

/** Libraries keep empty ones for what they may have to say later. */
const SPEAKING = '[aria-live],[role=alert],[role=log],[role=status]';

const PARTS_OF_TABLES = [
  DAY,
  '[role=cell],[role=gridcell],[role=row]:not([tabindex]),[role=rowgroup]:not([tabindex])',
].join();
const CONTROLS =
  'a[href],button,input,select,textarea,[tabindex],[role=button],[role=columnheader]';
/** By the others a table may be sorted. */
const HEADERS = '[role=columnheader]:not([tabindex],[aria-sort])';

/** Nothing but controls stands there, which are listed themselves: so do the days of a calendar. */
function isBare(part: Element): boolean {
  const controls = part.querySelectorAll(CONTROLS);
  return controls.length > 0 && !writtenTexts(part, new Set(controls)).some(Boolean);
}

/** "Mo" and "Tu" stand over days that say so themselves. */
function isOverControls(header: Element): boolean {
  const rows = header.closest('[role=grid],[role=table]')?.querySelectorAll('[role=row],tr') ?? [];
  const others = [...rows].filter((row) => !row.querySelector('[role=columnheader],th'));
  return others.length > 0 && others.every(isBare);
}

const encoder = new TextEncoder();
const bytesOf = (value: unknown) => encoder.encode(JSON.stringify(value)).length;

/** Reads a page within bounds; whatever lies beyond them is left out, and never waited for. */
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

  /** What is to come first can otherwise lie beyond the bounds. */
  read(scope: string, first: readonly Element[] = []): PageReading {
    const roots = engine().querySelectorAll(engine().parseSelector(`css=${scope}`), document);
    if (roots.length > MOST_ROOTS) this.isTruncated = true;
    const shown = roots.slice(0, MOST_ROOTS);
    // What they cover can use up all room.
    const before = [...openLayers(), ...first].filter((part) =>
      shown.some((root) => isWithin(part, root)),
    );
    // Until here a large page has only found its beginning.
    this.startedAt = performance.now();
    this.walk([...before, ...shown]);
    this.describeListed();
    return { page: this.write(), names: this.identifier.save() };
  }

  private get elapsedMs(): number {
    return performance.now() - this.startedAt;
  }

  /** A usual page is read whole, however busy the computer is. */
  private isOver = (ms: number) => this.steps > USUAL_NODES && this.elapsedMs > ms;

  private walk(roots: Element[]): void {
    const stack: Node[] = roots.reverse();
    for (let node = stack.pop(); node; node = stack.pop()) {
      if (++this.steps > LIMITS.max_nodes || this.isOver(LIMITS.extraction_ms)) {
        this.isTruncated = true;
        return;
      }
      if (this.visited.has(node)) continue;
      this.visited.add(node);
      if (node instanceof Text) this.readText(node);
      if (!(node instanceof Element) || !this.readElement(node)) continue;
      const children = childrenOf(node);
      const room = LIMITS.max_nodes - stack.length;
      if (children.length > room) this.isTruncated = true;
      for (let place = Math.min(children.length, room) - 1; place >= 0; place--) {
        stack.push(children[place] as Node);
      }
    }
  }

  private readText(node: Text): void {
    const room = MOST_TEXT - this.text.length;
    if (room <= 0) {
      this.isTruncated = true;
      return;
    }
    const range = document.createRange();
    range.selectNodeContents(node);
    if (range.getClientRects().length === 0 || !this.visibility.visibleText(node)) return;
    const words = node.data.slice(0, room).replace(/\s+/g, ' ').trim();
    if (words) this.text += (this.text && '\n') + words;
    if (node.data.length > room) this.isTruncated = true;
  }

  /** False when nothing of what it holds is read either. */
  private readElement(element: Element): boolean {
    if (element.matches(UNREAD) || !this.visibility.isDrawn(element)) return false;
    if (element instanceof HTMLIFrameElement) {
      this.hasFrames ||= this.visibility.renderedBranch(element);
      return false;
    }
    const listed = this.listedFor(element);
    if (listed && !this.listed.includes(listed)) {
      if (this.listed.length < LIMITS.max_elements) this.listed.push(listed);
      else this.isTruncated = true;
    }
    return true;
  }

  private listedFor(element: Element): Element | null {
    if (!element.matches(LISTED) || !this.visibility.visibleElement(element)) return null;
    if (element.matches(PARTS_OF_TABLES) && isBare(element)) return null;
    if (element.matches(DAY) && !readMonth(element)) return null;
    if (element.matches(HEADERS) && isOverControls(element)) return null;
    // Libraries have some of their own, which nobody is to use.
    if (isField(element) && element.ariaHidden === 'true') return null;
    if (element.matches(SPEAKING) && !shortText(element, this.visibility)) return null;
    const field = element instanceof HTMLLabelElement ? element.control : null;
    if (!field || !isField(field)) return element;
    // It tells its labels itself. Where it can't be seen, it takes the place of the first.
    return this.visibility.visibleElement(field) ? null : field;
  }

  private describeListed(): void {
    const locator = new ElementLocator();
    const endsAt = this.elapsedMs + MOST_LISTING_MS;
    const isLarge = document.getElementsByTagName('*').length > LIMITS.max_nodes;
    const found = this.listed.flatMap((element) => {
      if (this.isOver(endsAt)) {
        this.isTruncated = true;
        return [];
      }
      const located = locator.locate(element, isLarge || this.isOver(LIMITS.extraction_ms));
      return located ? [{ element, located }] : [];
    });
    let bytes = 0;
    for (const { element, located } of found) {
      const index = located.count > 1 ? located.index : undefined;
      const { row, selector } = this.identifier.remember(
        { selector: located.selector, index },
        element,
      );
      const entry = elementEntry(element, { ...located, selector }, row, this.visibility);
      const size = entry === 'too-long' ? Number.POSITIVE_INFINITY : bytesOf(entry);
      if (entry === 'too-long' || bytes + size > MOST_ENTRY_BYTES) {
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
    while (bytesOf(page) > MOST_DOCUMENT_BYTES) {
      page.truncated = true;
      const { length } = page.visible_text;
      if (length > LEAST_TEXT) page.visible_text = page.visible_text.slice(0, length * 0.8);
      else if (page.elements.pop() === undefined) break;
    }
    return JSON.stringify(page);
  }
}

export function snapshot(scope: string): PageReading {
  // A page may have to draw itself first, which is no part of reading it.
  document.documentElement.getBoundingClientRect();
  forgetOtherPages();
  const reader = new PageReader();
  const reading = reader.read(scope || 'body');
  const parts = reader.isTruncated ? partsInView() : [];
  return parts.length > 0 ? new PageReader().read(scope || 'body', parts) : reading;
}
