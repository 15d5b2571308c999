import {
  defaultRangeExtractor,
  elementScroll,
  type Range,
  useVirtualizer,
} from '@tanstack/react-virtual';
import {
  type ReactNode,
  type RefObject,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { holdsKey } from '../../conversation/rows/steering-prompts';
import type { TranscriptRow } from '../../conversation/rows/transcript-row';
import { classNames, observeSize } from '../../kit';
import { useLatest } from '../../kit/use-latest';
import { useRestDue } from '../../kit/use-rest-due';
import type { ChatViewport, ScrolledRows } from './chat-viewport';
import { HoldReaderContext, holdReaderOf } from './hold-reader';
import { createRowHeights, guessHeight, type RowVirtualizer } from './row-heights';
import { END_TOLERANCE, isAtEnd } from './scroll-rules';
import { TargetKeyContext } from './target-key';
import './chat-message-list.css';

export const TRANSCRIPT_SCROLLER = '.chat-thread-scroll';

/** From here on, only the rows in sight are on the page. */
const MANY_ROWS = 30;

/**
 * How much of the window's height is filled at first. These rows are drawn piece by piece with the page; those
 * that it lacks come all at once as soon as the scroller is measured.
 */
const FIRST_SHARE = 3 / 4;

export interface ChatMessageListProps {
  messages: readonly TranscriptRow[];
  viewport: ChatViewport;
  renderRow(row: TranscriptRow, index: number): ReactNode;
  /** The row, or the prompt in one, that was looked for. */
  targetKey?: string | null;
}

/** The same list for the same rows: a new one would have all of them measured anew. */
function createKeyReader() {
  let keys: string[] = [];
  return (rows: readonly TranscriptRow[]) => {
    const isSame = rows.length === keys.length && rows.every(({ rowId }, i) => rowId === keys[i]);
    if (!isSame) keys = rows.map(({ rowId }) => rowId);
    return keys;
  };
}

/** A row that leaves the page takes the focus with it, and what is being typed. */
function focusedRow(list: HTMLElement | null): number | null {
  const row = document.activeElement?.closest<HTMLElement>('.chat-message-list__row');
  return row && list?.contains(row) ? Number(row.dataset.index) : null;
}

function drawnRows(range: Range, focused: number | null, isRestDue: boolean): number[] {
  if (isRestDue && range.count < MANY_ROWS)
    return Array.from({ length: range.count }, (_, index) => index);
  const drawn = defaultRangeExtractor(range);
  if (focused === null || focused >= range.count || drawn.includes(focused)) return drawn;
  return [...drawn, focused].sort((a, b) => a - b);
}

/** Where the transcript is opened, as far as the heights are known. */
function openingPlace(
  viewport: ChatViewport,
  messages: readonly TranscriptRow[],
  keys: readonly string[],
) {
  const { place, rows } = viewport.opening({
    has: (key) => keys.includes(key),
    latestKey: () => keys.at(-1) ?? null,
  });
  const heights = new Map(rows?.map(({ key, size }) => [key, size]));
  const end = place ? keys.indexOf(place.key) : keys.length;
  let top = 0;
  for (const row of messages.slice(0, end)) top += heights.get(row.rowId) ?? guessHeight(row);
  return { top: Math.max(0, top - (place?.top ?? 0)), rows };
}

/** The virtualizer aims at a row's beginning, or at a place so far above it. */
interface Aim {
  distance: number;
}

/**
 * The last row that is drawn stands in the text's flow and gives the list its height. Thus an answer that
 * grows there is laid out once, not a second time for the list.
 */
function holdRoomForOthers(list: HTMLElement | null, virtualizer: RowVirtualizer): void {
  // Asked first: this brings the measurements up to date.
  const height = virtualizer.getTotalSize();
  // Rows that have just come into sight are drawn a moment later.
  const drawn = list?.lastElementChild as HTMLElement | null | undefined;
  const last = drawn && virtualizer.measurementsCache[virtualizer.indexFromElement(drawn)];
  if (!list || !last) return;
  const above = last.start - virtualizer.options.scrollMargin;
  const padding = `${above}px 0px ${height - above - last.size}px`;
  if (list.style.padding !== padding) list.style.padding = padding;
}

const promptsInside = (row: Element | undefined) => [
  ...(row?.querySelectorAll<HTMLElement>('[data-prompt-key]') ?? []),
];

const topOfElement = (element: Element) => element.getBoundingClientRect().top;

function scrolledRows(
  virtualizer: RowVirtualizer,
  aim: Aim,
  rowsOf: () => readonly TranscriptRow[],
  isGrowing: () => boolean,
): ScrolledRows {
  const topOf = () => virtualizer.scrollOffset ?? 0;
  const placeOf = (key: string) => rowsOf().findIndex((row) => holdsKey(row, key));
  /** How far below the beginning of its row a prompt stands, once that is on the page. */
  const depthOf = (key: string) => {
    const row = virtualizer.elementsCache.get(rowsOf()[placeOf(key)]?.rowId ?? '');
    const prompt = promptsInside(row).find(({ dataset }) => dataset.promptKey === key);
    return row && prompt ? topOfElement(prompt) - topOfElement(row) : 0;
  };
  return {
    metrics() {
      const { scrollTop = 0, scrollHeight = 0, clientHeight = 0 } = virtualizer.scrollElement ?? {};
      return clientHeight > 0 ? { scrollTop, scrollHeight, clientHeight } : null;
    },
    has: (key) => placeOf(key) >= 0,
    latestKey: () => rowsOf().at(-1)?.rowId ?? null,
    isGrowing,
    sectionAt(distance) {
      const row = virtualizer.getVirtualItemForOffset(topOf() + distance);
      const { scrollElement, elementsCache } = virtualizer;
      if (!row || !scrollElement) return null;
      // One that was scrolled there stands there, but for a part of a pixel.
      const line = topOfElement(scrollElement) + distance + 1;
      const prompts = promptsInside(elementsCache.get(row.key));
      return prompts.findLast((one) => topOfElement(one) <= line)?.dataset.promptKey ?? row.key;
    },
    rowAt(distance) {
      const row = virtualizer.getVirtualItemForOffset(topOf() + distance);
      return row ? { key: row.key, top: row.start - topOf() } : null;
    },
    measured: () => virtualizer.takeSnapshot(),
    scrollToRow(key, top, behavior, onSettled) {
      const depth = depthOf(key);
      aim.distance = top - depth;
      virtualizer.setOptions({ ...virtualizer.options, scrollPaddingStart: aim.distance });
      const arrive = () => {
        // Only on the way there has it come onto the page.
        if (depth === 0 && depthOf(key) > 0) this.scrollToRow(key, top, behavior, onSettled);
        else onSettled();
      };
      virtualizer.scrollToIndex(placeOf(key), { align: 'start', behavior, onSettled: arrive });
    },
    scrollToEnd: (behavior, onSettled) => virtualizer.scrollToEnd({ behavior, onSettled }),
    scrollBy(distance) {
      // Measured only afterwards, a row that has become much higher would seem to end above the reader.
      for (const row of virtualizer.elementsCache.values()) {
        virtualizer.resizeItem(virtualizer.indexFromElement(row), row.offsetHeight);
      }
      virtualizer.scrollBy(distance);
    },
    stop() {
      virtualizer.cancelScroll();
      // Also ends an animation of the browser.
      const scroller = virtualizer.scrollElement;
      scroller?.scrollTo({ top: scroller.scrollTop, behavior: 'instant' });
    },
  };
}

/** That of the next transcript is mostly the same: it need not be drawn twice. */
let latestMarginTop = 0;

/** How far below the beginning of what is scrolled the list starts. */
function useMarginTop(list: RefObject<HTMLElement | null>): number {
  const [marginTop, setMarginTop] = useState(latestMarginTop);
  useLayoutEffect(() => {
    const element = list.current;
    const scroller = element?.closest(TRANSCRIPT_SCROLLER);
    if (!element?.parentElement || !scroller) return;
    const measure = () => {
      if (scroller.clientHeight === 0) return;
      const top = element.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
      latestMarginTop = Math.round(top + scroller.scrollTop);
      setMarginTop(latestMarginTop);
    };
    measure();
    return observeSize([element.parentElement], measure);
  }, [list]);
  return marginTop;
}

function Rows({ messages, viewport, renderRow, targetKey }: ChatMessageListProps) {
  const list = useRef<HTMLDivElement>(null);
  const [readKeys] = useState(createKeyReader);
  const keys = readKeys(messages);
  const latestRows = useLatest(messages);
  const latest = messages.at(-1);
  const isGrowing = useLatest(latest?.type === 'ai' && latest.isStreaming);
  const [opening] = useState(() => openingPlace(viewport, messages, keys));
  const [heights] = useState(createRowHeights);
  const [aim] = useState<Aim>({ distance: 0 });
  const { subscribe, getSnapshot } = viewport.following;
  const isFollowing = useSyncExternalStore(subscribe, getSnapshot);
  const isRestDue = useRestDue();

  // Before the virtualizer, which then scrolls to where new rows are.
  useLayoutEffect(() => holdRoomForOthers(list.current, virtualizer));
  const virtualizer = useVirtualizer<HTMLElement, HTMLElement, string>({
    count: keys.length,
    getItemKey: useCallback((index: number) => keys[index] ?? '', [keys]),
    getScrollElement: () => list.current?.closest<HTMLElement>(TRANSCRIPT_SCROLLER) ?? null,
    estimateSize: (index) => {
      const row = messages[index];
      return row ? guessHeight(row) : 0;
    },
    measureElement: heights.measure,
    initialOffset: opening.top,
    initialRect: { width: window.innerWidth, height: window.innerHeight * FIRST_SHARE },
    initialMeasurementsCache: opening.rows,
    overscan: 1,
    rangeExtractor: (range) => drawnRows(range, focusedRow(list.current), isRestDue),
    scrollMargin: useMarginTop(list),
    scrollPaddingStart: aim.distance,
    anchorTo: 'end',
    followOnAppend: isFollowing,
    // Below 0 one is never at the end: what one unfolds there then grows downwards.
    scrollEndThreshold: isFollowing ? END_TOLERANCE : -1,
    // An answer that grows moves rows, but has none drawn anew.
    directDomUpdates: true,
    directDomUpdatesMode: 'position',
    scrollToFn(offset, options, instance) {
      const { scrollElement } = instance;
      // The browser has moved up already with a row that shrinks at the end, and the virtualizer does it again.
      const isForShrunkRow = (options.adjustments ?? 0) < 0 && viewport.following.getSnapshot();
      const staysAtEnd = isForShrunkRow && scrollElement && isAtEnd(scrollElement);
      elementScroll(offset, options, instance);
      if (staysAtEnd) scrollElement.scrollTop = scrollElement.scrollHeight;
    },
    onChange(changed) {
      holdRoomForOthers(list.current, changed);
      viewport.update();
    },
  });

  virtualizer.shouldAdjustScrollPositionOnItemSizeChange = heights.movesTranscript;

  useLayoutEffect(
    () => viewport.attach(scrolledRows(virtualizer, aim, latestRows, isGrowing)),
    [viewport, virtualizer, aim, latestRows, isGrowing],
  );
  useLayoutEffect(viewport.drawn);

  const { containerRef } = virtualizer;
  const holdList = useCallback(
    (element: HTMLDivElement | null) => {
      list.current = element;
      // It only places rows inside one, whose height it sets: that of the list comes from its last row.
      containerRef(element && document.createElement('div'));
    },
    [containerRef],
  );
  return (
    <div ref={holdList} className="chat-message-list">
      {virtualizer.getVirtualItems().map(({ key, index }) => {
        const row = messages[index];
        return (
          row && (
            <div
              key={key}
              ref={virtualizer.measureElement}
              className={classNames('chat-message-list__row', key === targetKey && 'is-target')}
              data-index={index}
              data-row-key={key}
            >
              {renderRow(row, index)}
            </div>
          )
        );
      })}
    </div>
  );
}

/**
 * The rows of a transcript, inside its scroller. They keep the reader's line in place, whatever
 * changes above it.
 */
export function ChatMessageList(props: ChatMessageListProps) {
  const { messages, viewport } = props;
  const holdReader = useMemo(() => holdReaderOf(viewport), [viewport]);
  // With the first rows it is known where they begin.
  if (messages.length === 0) return null;
  return (
    <HoldReaderContext value={holdReader}>
      <TargetKeyContext value={props.targetKey ?? null}>
        <Rows {...props} />
      </TargetKeyContext>
    </HoldReaderContext>
  );
}
