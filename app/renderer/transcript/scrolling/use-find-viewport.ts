import { type RefObject, useMemo } from 'react';
import type { FindViewport } from '../../conversation/find/find-viewport';
import { createMatchCounter } from '../../conversation/find/match-counter';
import { withLatestAnswerText } from '../../conversation/rows/answer-text-changes';
import type { TranscriptRow } from '../../conversation/rows/transcript-row';
import type { ConversationThreadStore } from '../../conversation/thread/chat-thread';
import { useLatest } from '../../kit/use-latest';
import type { ChatViewport } from './chat-viewport';
import { getScrollDistanceToMatch, readingLineOffset } from './scroll-rules';
import type { SearchHistory } from './use-search-history-window';
import { getVisibleExtent } from './visible-extent';

interface FindInputs {
  /** The rows that are shown. */
  rows: readonly TranscriptRow[];
  /** The latest rows. They are the same as `rows`, unless an earlier part of the conversation is shown. */
  liveRows: readonly TranscriptRow[];
  history: Pick<SearchHistory, 'leaveFor'>;
  loadWhole(ending: AbortSignal): Promise<boolean>;
  thread: Pick<ConversationThreadStore, 'readState' | 'subscribe'>;
}

/**
 * Returns the elements of the rendered rows by their keys. Searching for each element separately would be slow in a
 * long transcript.
 */
const rowElements = (scroller: HTMLElement | null) =>
  new Map(
    [...(scroller?.querySelectorAll<HTMLElement>('[data-row-key]') ?? [])].map((element) => [
      element.dataset.rowKey,
      element,
    ]),
  );

/** Returns the collapsed prompt and the closed steps that hide a found text. */
function findCollapsedElements(range: Range): Element[] {
  const elements: Element[] = [];
  const findNext = (element: Element | null | undefined) =>
    element?.closest('.chat-user-message-content--collapsed, .collapse-region[data-open="false"]');
  let element = findNext(range.startContainer.parentElement);
  while (element) {
    const isHidden = range.getBoundingClientRect().bottom > element.getBoundingClientRect().bottom;
    if (isHidden) elements.push(element);
    element = findNext(element.parentElement);
  }
  return elements;
}

/**
 * If the range is out of view in a code block or table that can be scrolled sideways, scrolls the range to the middle.
 * At the right edge, the button “Copy code” would cover it.
 */
function scrollSidewaysToRange(range: Range, transcript: HTMLElement): void {
  let element = range.startContainer.parentElement;
  for (; element && element !== transcript; element = element.parentElement) {
    const isWide = element.scrollWidth > element.clientWidth;
    if (!isWide || getComputedStyle(element).overflowX !== 'auto') continue;
    const view = element.getBoundingClientRect();
    const target = range.getBoundingClientRect();
    if (target.left >= view.left && target.right <= view.right) continue;
    element.scrollLeft += (target.left + target.right - view.left - view.right) / 2;
  }
}

const waitForFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/** Expands the elements, and waits until they have reached their height. */
async function expand(elements: readonly Element[]): Promise<void> {
  for (const element of elements) element.dispatchEvent(new Event('beforematch'));
  // Waits for a second frame. In the first one, the transcript still adjusts its scroll position to the expanded
  // element.
  await waitForFrame();
  await waitForFrame();
  const animations = elements.flatMap((element) => element.getAnimations());
  await Promise.allSettled(animations.map(({ finished }) => finished));
}

/**
 * Combines the shown rows with the latest ones. Shown rows that aren't among the latest ones are older, so they come
 * first.
 */
function combineRows({ rows, liveRows }: Pick<FindInputs, 'rows' | 'liveRows'>) {
  if (rows === liveRows) return rows;
  const live = new Set(liveRows.map(({ rowId }) => rowId));
  return [...rows.filter(({ rowId }) => !live.has(rowId)), ...liveRows];
}

/** Lets “Find in chat” search the whole conversation, including rows that aren't rendered. */
export function useTranscriptFinder(
  viewport: ChatViewport,
  messagesContainerRef: RefObject<HTMLElement | null>,
  inputs: FindInputs,
): FindViewport {
  const latest = useLatest(inputs);
  return useMemo(() => {
    /** Scrolls to the match that was requested last. Null if its row isn't rendered yet. */
    let revealLatestMatch: (() => void) | null = null;
    return {
      revealRange(range, atReadingLine = false) {
        const reveal = () => {
          const scroller = messagesContainerRef.current;
          if (!scroller) return;
          scrollSidewaysToRange(range, scroller);
          const view = getVisibleExtent(scroller);
          const target = range.getBoundingClientRect();
          const distance = getScrollDistanceToMatch(view, target);
          const readingLine = view.top + readingLineOffset(view.bottom - view.top);
          viewport.scrollBy(atReadingLine && distance !== 0 ? target.top - readingLine : distance);
        };
        revealLatestMatch = reveal;
        const collapsedElements = findCollapsedElements(range);
        if (collapsedElements.length === 0) {
          reveal();
          return;
        }
        // Expands the elements after rendering, because their listeners call `flushSync`, which React forbids during a
        // render. Meanwhile, the user may have gone on to another match.
        queueMicrotask(() => void expand(collapsedElements).then(() => revealLatestMatch?.()));
      },
      rows: {
        search(text) {
          const elements = rowElements(messagesContainerRef.current);
          const state = latest().thread.readState();
          const countIn = createMatchCounter(text);
          return combineRows(latest()).map((row) => ({
            key: row.rowId,
            count: countIn(withLatestAnswerText(row, state)),
            element: elements.get(row.rowId),
          }));
        },
        loadWhole: (ending) => latest().loadWhole(ending),
        reveal(key) {
          revealLatestMatch = null;
          const { rows, history } = latest();
          if (rows.some(({ rowId }) => rowId === key)) viewport.navigateToSection(key);
          else history.leaveFor(key);
        },
        subscribe(listener) {
          const endings = [
            viewport.rowRenderCount.subscribe(listener),
            latest().thread.subscribe(listener),
          ];
          // Also observes the text itself, because an answer can grow without a new row.
          const words = new MutationObserver(listener);
          const shown = {
            childList: true,
            characterData: true,
            subtree: true,
            attributeFilter: ['data-drawing'],
          };
          if (messagesContainerRef.current) words.observe(messagesContainerRef.current, shown);
          return () => {
            words.disconnect();
            for (const end of endings) end();
          };
        },
      },
    };
  }, [viewport, messagesContainerRef, latest]);
}
