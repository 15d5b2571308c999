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
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { containsRowKey } from '../../conversation/rows/steering-prompts';
import type { TranscriptRow } from '../../conversation/rows/transcript-row';
import { classNames, observeSize } from '../../kit';
import { useIsInitialRenderingFinished } from '../../kit/use-has-page-been-idle';
import { useLatest } from '../../kit/use-latest';
import type { ChatViewport, ScrolledRows } from './chat-viewport';
import { HighlightedKeyContext } from './highlighted-key';
import { createFirstLineKeeper } from './keep-first-line';
import { createKeepReadingPosition, KeepReadingPositionContext } from './keep-reading-position';
import { createMessageHeightTracker, estimateRowHeight, type RowVirtualizer } from './row-heights';
import { END_TOLERANCE, isAtEnd } from './scroll-rules';
import './chat-message-list.css';

export const TRANSCRIPT_SCROLLER = '.chat-thread-scroll';

/** From this number of rows on, only those in view are rendered. */
const MANY_ROWS = 30;

/**
 * The part of the window's height that is filled with rows at first. The other rows follow when the height of the
 * transcript has been measured.
 */
const INITIAL_HEIGHT_SHARE = 3 / 4;

export interface ChatMessageListProps {
  messages: readonly TranscriptRow[];
  viewport: ChatViewport;
  renderRow(row: TranscriptRow, index: number): ReactNode;
  /** The key of the row or prompt that the user has searched for. */
  targetKey?: string | null;
}

/**
 * Creates a function that returns the keys of rows. As long as the keys don't change, it returns the same array,
 * because a new one would make the virtualizer measure all rows again.
 */
function createKeyReader() {
  let keys: string[] = [];
  return (rows: readonly TranscriptRow[]) => {
    const isSame = rows.length === keys.length && rows.every(({ rowId }, i) => rowId === keys[i]);
    if (!isSame) keys = rows.map(({ rowId }) => rowId);
    return keys;
  };
}

/**
 * Returns the index of the row with the focus. This row must stay on the page, or the focus and the typed text would be
 * lost.
 */
function findFocusedRow(list: HTMLElement | null): number | null {
  const row = document.activeElement?.closest<HTMLElement>('.chat-message-list__row');
  return row && list?.contains(row) ? Number(row.dataset.index) : null;
}

function listRowsToRender(range: Range, focused: number | null, isRestDue: boolean): number[] {
  if (isRestDue && range.count < MANY_ROWS)
    return Array.from({ length: range.count }, (_, index) => index);
  const renderedIndexes = defaultRangeExtractor(range);
  if (focused === null || focused >= range.count || renderedIndexes.includes(focused))
    return renderedIndexes;
  return [...renderedIndexes, focused].sort((a, b) => a - b);
}

/**
 * Calculates the scroll position at which the transcript opens. The heights of rows that were never measured are
 * estimated.
 */
function calculateOpeningPosition(
  viewport: ChatViewport,
  messages: readonly TranscriptRow[],
  keys: readonly string[],
) {
  const { place: openingPlace, rows } = viewport.opening({
    has: (key) => keys.includes(key),
    latestKey: () => keys.at(-1) ?? null,
  });
  const knownHeights = new Map(rows?.map(({ key, size }) => [key, size]));
  const rowIndex = openingPlace ? keys.indexOf(openingPlace.key) : keys.length;
  let rowTop = 0;
  for (const row of messages.slice(0, rowIndex)) {
    rowTop += knownHeights.get(row.rowId) ?? estimateRowHeight(row);
  }
  return { top: Math.max(0, rowTop - (openingPlace?.top ?? 0)), rows };
}

/** The distance between the top of the view and the row to scroll to, in pixels. */
interface Aim {
  distance: number;
}

/** Replaces the hidden rows with padding. A fixed height would prevent the list from growing with its last row. */
function setPaddingForHiddenRows(list: HTMLElement | null, virtualizer: RowVirtualizer): void {
  // `getTotalSize` must be called first, because it updates the measurements that are read below.
  const height = virtualizer.getTotalSize();
  const lastRow = list?.lastElementChild as HTMLElement | null | undefined;
  const lastItem = lastRow && virtualizer.measurementsCache[virtualizer.indexFromElement(lastRow)];
  if (!list || !lastItem) return;
  const heightAbove = lastItem.start - virtualizer.options.scrollMargin;
  const padding = `${heightAbove}px 0px ${height - heightAbove - lastItem.size}px`;
  if (list.style.padding !== padding) list.style.padding = padding;
  // Until the last row has been measured, the list must not become shorter, because the browser would scroll up.
  const minHeight = `${height}px`;
  if (list.style.minHeight !== minHeight) list.style.minHeight = minHeight;
}

const promptsInside = (row: Element | undefined) => [
  ...(row?.querySelectorAll<HTMLElement>('[data-prompt-key]') ?? []),
];

const topOfElement = (element: Element) => element.getBoundingClientRect().top;

function createScrolledRows(
  virtualizer: RowVirtualizer,
  aim: Aim,
  rowsOf: () => readonly TranscriptRow[],
  isGrowing: () => boolean,
): ScrolledRows {
  const topOf = () => virtualizer.scrollOffset ?? 0;
  const placeOf = (key: string) => rowsOf().findIndex((row) => containsRowKey(row, key));
  const offsetInRow = (key: string) => {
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
      // Allows one pixel of tolerance. After scrolling to a row, the row may begin a fraction of a pixel too low, and
      // must still count as reached.
      const line = topOfElement(scrollElement) + distance + 1;
      const prompts = promptsInside(elementsCache.get(row.key));
      return (
        prompts.findLast((prompt) => topOfElement(prompt) <= line)?.dataset.promptKey ?? row.key
      );
    },
    rowAt(distance) {
      const row = virtualizer.getVirtualItemForOffset(topOf() + distance);
      return row ? { key: row.key, top: row.start - topOf() } : null;
    },
    measured: () => virtualizer.takeSnapshot(),
    scrollToRow(key, top, behavior, onSettled) {
      const offset = offsetInRow(key);
      aim.distance = top - offset;
      virtualizer.setOptions({ ...virtualizer.options, scrollPaddingStart: aim.distance });
      const arrive = () => {
        if (offset === 0 && offsetInRow(key) > 0) this.scrollToRow(key, top, behavior, onSettled);
        else onSettled();
      };
      virtualizer.scrollToIndex(placeOf(key), { align: 'start', behavior, onSettled: arrive });
    },
    scrollToEnd: (behavior, onSettled) => virtualizer.scrollToEnd({ behavior, onSettled }),
    scrollBy(distance) {
      // Measures all rows before scrolling. Otherwise, a row that has become much higher would still count with its old
      // height, and the target would be wrong.
      for (const row of virtualizer.elementsCache.values()) {
        virtualizer.resizeItem(virtualizer.indexFromElement(row), row.offsetHeight);
      }
      virtualizer.scrollBy(distance);
    },
    stop() {
      virtualizer.cancelScroll();
      // Scroll to the current position to cancel a running smooth scroll of the browser.
      const scroller = virtualizer.scrollElement;
      scroller?.scrollTo({ top: scroller.scrollTop, behavior: 'instant' });
    },
  };
}

let latestMarginTop = 0;

/** Returns the distance between the top of the scrolled content and the list. */
function useMarginTop(list: RefObject<HTMLElement | null>): number {
  // Start with the last measured margin, because the list can't be measured before its first render.
  const [marginTop, setMarginTop] = useState(latestMarginTop);
  useLayoutEffect(() => {
    const element = list.current;
    const scroller = element?.closest(TRANSCRIPT_SCROLLER);
    if (!element?.parentElement || !scroller) return;
    const measure = () => {
      // Doesn't update the margin while the transcript is hidden, because it can't be measured then.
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
  const latestRow = messages.at(-1);
  const isGrowing = useLatest(latestRow?.type === 'ai' && latestRow.isStreaming);
  const [opening] = useState(() => calculateOpeningPosition(viewport, messages, keys));
  const [heights] = useState(createMessageHeightTracker);
  const [firstLine] = useState(() => createFirstLineKeeper(viewport));
  const [aim] = useState<Aim>({ distance: 0 });
  const { subscribe, getSnapshot } = viewport.following;
  const isFollowing = useSyncExternalStore(subscribe, getSnapshot);
  const isRestDue = useIsInitialRenderingFinished();

  // Sets the padding before the virtualizer's own effects run, because these scroll to new rows and need the correct
  // padding.
  useLayoutEffect(() => setPaddingForHiddenRows(list.current, virtualizer));
  const virtualizer = useVirtualizer<HTMLElement, HTMLElement, string>({
    count: keys.length,
    getItemKey: useCallback((index: number) => keys[index] ?? '', [keys]),
    getScrollElement: () => list.current?.closest<HTMLElement>(TRANSCRIPT_SCROLLER) ?? null,
    estimateSize: (index) => {
      const row = messages[index];
      return row ? estimateRowHeight(row) : 0;
    },
    measureElement(row, entry, instance) {
      const width = entry?.borderBoxSize[0]?.inlineSize;
      if (width) firstLine.rowMeasured(width, instance);
      return heights.measure(row, entry, instance);
    },
    initialOffset: opening.top,
    initialRect: { width: window.innerWidth, height: window.innerHeight * INITIAL_HEIGHT_SHARE },
    initialMeasurementsCache: opening.rows,
    overscan: 1,
    rangeExtractor: (range) => listRowsToRender(range, findFocusedRow(list.current), isRestDue),
    scrollMargin: useMarginTop(list),
    scrollPaddingStart: aim.distance,
    anchorTo: 'end',
    followOnAppend: isFollowing,
    // A negative threshold turns off the virtualizer's automatic scrolling to the end.
    scrollEndThreshold: isFollowing ? END_TOLERANCE : -1,
    // Moves the rows below a growing answer without rendering them again.
    directDomUpdates: true,
    directDomUpdatesMode: 'position',
    scrollToFn(offset, options, instance) {
      const { scrollElement } = instance;
      const isForShrunkRow = (options.adjustments ?? 0) < 0 && viewport.following.getSnapshot();
      const staysAtEnd = isForShrunkRow && scrollElement && isAtEnd(scrollElement);
      elementScroll(offset, options, instance);
      if (staysAtEnd) scrollElement.scrollTop = scrollElement.scrollHeight;
    },
    onChange(changed) {
      setPaddingForHiddenRows(list.current, changed);
      viewport.update();
    },
  });

  virtualizer.shouldAdjustScrollPositionOnItemSizeChange = heights.movesTranscript;

  useLayoutEffect(
    () => viewport.attach(createScrolledRows(virtualizer, aim, latestRows, isGrowing)),
    [viewport, virtualizer, aim, latestRows, isGrowing],
  );
  useLayoutEffect(viewport.drawn);
  const { isScrolling, scrollElement } = virtualizer;
  useEffect(() => {
    if (!isScrolling && scrollElement) firstLine.scrollEnded(scrollElement);
  }, [isScrolling, scrollElement, firstLine]);

  const { containerRef } = virtualizer;
  const setListElement = useCallback(
    (element: HTMLDivElement | null) => {
      list.current = element;
      // Pass the virtualizer a detached element, because it would otherwise set a fixed height on the list.
      containerRef(element && document.createElement('div'));
    },
    [containerRef],
  );
  return (
    <div ref={setListElement} className="chat-message-list">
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

/** The rows of a transcript. The visible text stays in place when something above it changes. */
export function ChatMessageList(props: ChatMessageListProps) {
  const { messages, viewport } = props;
  const holdReader = useMemo(() => createKeepReadingPosition(viewport), [viewport]);
  // Waits for the first messages, because the initial scroll position depends on them.
  if (messages.length === 0) return null;
  return (
    <KeepReadingPositionContext value={holdReader}>
      <HighlightedKeyContext value={props.targetKey ?? null}>
        <Rows {...props} />
      </HighlightedKeyContext>
    </KeepReadingPositionContext>
  );
}
