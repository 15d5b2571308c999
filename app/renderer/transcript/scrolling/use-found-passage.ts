import { type RefObject, useEffect } from 'react';
import { createThrottle } from '../../../../base/common/throttle';
import { findTextRanges } from '../../conversation/find/find-text-ranges';
import type { FindViewport } from '../../conversation/find/find-viewport';
import { highlightPassage } from '../../conversation/find/highlight-matches';
import { UPDATE_INTERVAL_MS } from '../../conversation/find/use-matches';
import type { ContextSourceKind } from '../../conversation/pills/context-pill';
import type { ChatViewport } from './chat-viewport';
import { HIGHLIGHT_MS, type SearchHistory } from './use-search-history-window';

const MESSAGE = '[data-row-key], [data-prompt-key]';

const SEARCHED_KINDS: ContextSourceKind[] = [
  'user_message',
  'assistant_markdown',
  'assistant_summary',
];
const SEARCHED_TEXT = SEARCHED_KINDS.map((kind) => `[data-source-kind="${kind}"]`).join();

/**
 * Returns whether a match is in the text that the search in all chats has examined. It doesn't examine the agent's
 * steps, which are in the same row and can contain the same words.
 */
function isInSearchedText({ startContainer }: Range): boolean {
  const element = startContainer.parentElement;
  return Boolean(element?.closest(SEARCHED_TEXT)) && !element?.closest('.collapse-region');
}

interface TranscriptScroller {
  viewport: Pick<ChatViewport, 'isMoving'>;
  messagesContainerRef: RefObject<HTMLElement | null>;
}

/** Scrolls to the passage that the user has chosen in the search results, and highlights it for a moment. */
export function useFoundPassage(
  passage: SearchHistory['passage'],
  { revealRange, rows }: FindViewport,
  { viewport, messagesContainerRef }: TranscriptScroller,
): void {
  useEffect(() => {
    if (!passage || !rows) return;
    const { key, text } = passage;
    let isRevealed = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const show = () => {
      const messages = messagesContainerRef.current?.querySelectorAll<HTMLElement>(MESSAGE) ?? [];
      const message = [...messages].find(
        ({ dataset }) => dataset.rowKey === key || dataset.promptKey === key,
      );
      // Waits until the message is completely rendered. Long answers are rendered in steps.
      if (!message || message.querySelector('[data-drawing]')) return;
      // Waits until the transcript has reached the message, because its position is only estimated before.
      if (viewport.isMoving) return throttledShow.ask();
      timer ??= setTimeout(stop, HIGHLIGHT_MS);
      // Leaves out the prompts inside an answer, which are messages of their own.
      const matches = findTextRanges(message, text).filter(
        ({ startContainer }) => startContainer.parentElement?.closest(MESSAGE) === message,
      );
      // If the answer was still being written during the search, the text may have become part of the steps since.
      const range = matches.find(isInSearchedText) ?? matches[0];
      highlightPassage(range ?? null);
      if (!range || isRevealed) return;
      isRevealed = true;
      revealRange(range, true);
    };
    // Searches again after each change, because the message's elements are replaced when its links or code blocks have
    // finished rendering.
    const throttledShow = createThrottle(UPDATE_INTERVAL_MS, show);
    const unsubscribe = rows.subscribe(throttledShow.ask);
    const stop = () => {
      clearTimeout(timer);
      unsubscribe();
      throttledShow.stop();
      highlightPassage(null);
    };
    throttledShow.ask();
    return stop;
  }, [passage, revealRange, rows, viewport, messagesContainerRef]);
}
