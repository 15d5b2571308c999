import { type RefObject, useMemo } from 'react';
import { countInRows } from '../../conversation/find/count-in-row';
import type { FindViewport } from '../../conversation/find/find-viewport';
import { withNewestWords } from '../../conversation/rows/growing-answer';
import type { TranscriptRow } from '../../conversation/rows/transcript-row';
import type { ConversationThreadStore } from '../../conversation/thread/chat-thread';
import { useLatest } from '../../kit/use-latest';
import type { ChatViewport } from './chat-viewport';
import { revealDistance } from './scroll-rules';
import { sightOf } from './sight-of';
import type { SearchHistory } from './use-search-history-window';

interface FindInputs {
  /** Those that are shown. */
  rows: readonly TranscriptRow[];
  /** The same, unless an old part is shown. */
  liveRows: readonly TranscriptRow[];
  history: Pick<SearchHistory, 'leaveFor'>;
  loadWhole(ending: AbortSignal): Promise<boolean>;
  thread: Pick<ConversationThreadStore, 'readState' | 'subscribe'>;
}

/** The rows on the page by their keys: looking for each by itself takes long in a long transcript. */
const rowElements = (scroller: HTMLElement | null) =>
  new Map(
    [...(scroller?.querySelectorAll<HTMLElement>('[data-row-key]') ?? [])].map((element) => [
      element.dataset.rowKey,
      element,
    ]),
  );

/** The long prompt of which only the beginning is shown, without this place in it. */
function foldOver(range: Range): Element | null {
  const prompt = range.startContainer.parentElement?.closest(
    '.chat-user-message-content--collapsed',
  );
  const end = prompt?.getBoundingClientRect().bottom ?? Infinity;
  return prompt && range.getBoundingClientRect().bottom > end ? prompt : null;
}

/** What is only in the old part that is shown is older than all the rest that is loaded. */
function rowsOfChat({ rows, liveRows }: Pick<FindInputs, 'rows' | 'liveRows'>) {
  if (rows === liveRows) return rows;
  const live = new Set(liveRows.map(({ rowId }) => rowId));
  return [...rows.filter(({ rowId }) => !live.has(rowId)), ...liveRows];
}

/** How "Find in chat" reaches all that was said, wherever it stands. */
export function useFindViewport(
  viewport: ChatViewport,
  messagesContainerRef: RefObject<HTMLElement | null>,
  inputs: FindInputs,
): FindViewport {
  const latest = useLatest(inputs);
  return useMemo(
    () => ({
      revealRange(range) {
        const reveal = () => {
          const scroller = messagesContainerRef.current;
          if (!scroller) return;
          viewport.scrollBy(revealDistance(sightOf(scroller), range.getBoundingClientRect()));
        };
        const fold = foldOver(range);
        if (!fold) {
          reveal();
          return;
        }
        // It unfolds at once, but not while the page is still being drawn.
        queueMicrotask(() => {
          fold.dispatchEvent(new Event('beforematch'));
          // In the next frame the rows still hold the reader's place against what has grown.
          requestAnimationFrame(() => requestAnimationFrame(reveal));
        });
      },
      rows: {
        search(text) {
          const elements = rowElements(messagesContainerRef.current);
          const state = latest().thread.readState();
          const countIn = countInRows(text);
          return rowsOfChat(latest()).map((row) => ({
            key: row.rowId,
            count: countIn(withNewestWords(row, state)),
            element: elements.get(row.rowId),
          }));
        },
        loadWhole: (ending) => latest().loadWhole(ending),
        reveal(key) {
          const { rows, history } = latest();
          if (rows.some(({ rowId }) => rowId === key)) viewport.navigateToSection(key);
          else history.leaveFor(key);
        },
        subscribe(listener) {
          const endings = [
            viewport.drawing.subscribe(listener),
            latest().thread.subscribe(listener),
          ];
          // The words of an answer are shown one by one, and the beginning of a long one bit by bit.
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
    }),
    [viewport, messagesContainerRef, latest],
  );
}
