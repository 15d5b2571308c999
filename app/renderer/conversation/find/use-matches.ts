import { useEffect, useEffectEvent, useReducer, useRef, useState } from 'react';
import { createThrottle } from '../../../../base/common/throttle';
import { findTextRanges } from './find-text-ranges';
import type { FindableRows, FindViewport } from './find-viewport';
import {
  type ChatLoadingStatus,
  findMatchingRows,
  getCurrentMatchToReveal,
  listMatchRanges,
  NOTHING_FOUND,
  type SearchResult,
  selectAdjacentMatch,
  updateMatches,
} from './found-matches';
import { highlightMatches } from './highlight-matches';

const TYPING_PAUSE_MS = 120;
const TRANSCRIPT = '.chat-thread-scroll';

/**
 * The minimum time between two updates of the matches. Scrolling would cause many updates, because it constantly adds
 * and removes rows.
 */
export const UPDATE_INTERVAL_MS = 100;

/** Loads the whole chat as soon as there is something to search for. */
function useChatLoading(rows: FindableRows | undefined, isEnabled: boolean) {
  const [status, setStatus] = useState<ChatLoadingStatus>('done');
  const [attempt, setAttempt] = useState(1);
  // biome-ignore lint/correctness/useExhaustiveDependencies: must load again whenever `attempt` increases
  useEffect(() => {
    if (!rows || !isEnabled) return;
    const abortController = new AbortController();
    setStatus('under way');
    void rows.loadWhole(abortController.signal).then((isWhole) => {
      if (!abortController.signal.aborted) setStatus(isWhole ? 'done' : 'failed');
    });
    return () => abortController.abort();
  }, [rows, isEnabled, attempt]);
  const tryAgain = () => setAttempt((count) => count + 1);
  return { reading: status, tryAgain };
}

/** Finds the matches of a text in the chat, and keeps track of the current one. */
export function useSearchMatches(text: string, viewport: FindViewport | null) {
  const [found, setFound] = useState(NOTHING_FOUND);
  const direction = useRef<1 | -1>(1);
  /**
   * Counts the requests to scroll to the current match. Each request is fulfilled only once, so that the user can scroll
   * away afterwards.
   */
  const [revealRequest, requestReveal] = useReducer((count: number) => count + 1, 0);
  const fulfilledRequest = useRef(0);
  const isNew = text !== found.text;
  const rows = viewport?.rows;
  const { reading, tryAgain } = useChatLoading(rows, text !== '');

  const find = (): SearchResult => {
    if (!text) return NOTHING_FOUND;
    if (rows) return { text, reading, rows: findMatchingRows(rows, text), current: 0 };
    const transcript = document.querySelector(TRANSCRIPT);
    const ranges = transcript ? findTextRanges(transcript, text) : [];
    const page = { key: '', count: ranges.length, ranges };
    return { text, reading: 'done', rows: [page], current: 0 };
  };
  const search = useEffectEvent(() => {
    requestReveal();
    direction.current = 1;
    setFound(find());
    if (reading === 'failed') tryAgain();
  });
  const searchAgain = useEffectEvent(() => {
    if (!rows) return;
    const again = findMatchingRows(rows, found.text, found);
    setFound({ ...updateMatches(found, again, direction.current), reading });
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: must start a new pause whenever `text` changes
  useEffect(() => {
    if (!isNew) return;
    const timer = setTimeout(() => search(), TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [text, isNew]);

  useEffect(() => {
    if (!rows || !found.text) return;
    const throttledUpdate = createThrottle(UPDATE_INTERVAL_MS, () => searchAgain());
    const unsubscribe = rows.subscribe(throttledUpdate.ask);
    return () => {
      unsubscribe();
      throttledUpdate.stop();
    };
  }, [found.text, rows]);

  // Search again if more of the chat has been loaded since the last search, because there may be new matches.
  const isOutdated = !isNew && found.text !== '' && found.reading !== reading;
  useEffect(() => {
    if (isOutdated) searchAgain();
  }, [isOutdated]);

  useEffect(() => {
    const match = getCurrentMatchToReveal(found);
    const isDrawn = match instanceof Range;
    highlightMatches(listMatchRanges(found), isDrawn ? match : null);
    if (revealRequest === fulfilledRequest.current) return;
    if (match ? isDrawn : found.reading !== 'under way') fulfilledRequest.current = revealRequest;
    if (isDrawn) viewport?.revealRange(match);
    else if (match) viewport?.rows?.reveal(match.rowKey);
  }, [found, viewport, revealRequest]);

  return {
    found,
    isNew,
    stepBy(by: 1 | -1) {
      requestReveal();
      direction.current = by;
      setFound(selectAdjacentMatch(isNew ? find() : found, by));
    },
  };
}
