import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { createThrottle } from '../../../../base/common/throttle';
import { findTextRanges } from './find-text-ranges';
import type { FindableRows, FindViewport } from './find-viewport';
import {
  currentMatch,
  type Found,
  findAgain,
  findInRows,
  NOTHING_FOUND,
  type Reading,
  rangesOf,
  stepFrom,
} from './found-matches';
import { highlightMatches } from './highlight-matches';

const TYPING_PAUSE_MS = 120;
const TRANSCRIPT = '.chat-thread-scroll';

/** Rows come and go while the transcript is scrolled. */
const REDRAWN_PAUSE_MS = 100;

/** Reads the whole chat, from the first letter on. */
function useReading(rows: FindableRows | undefined, isWanted: boolean) {
  const [reading, setReading] = useState<Reading>('done');
  const [tries, setTries] = useState(1);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another try is another reading
  useEffect(() => {
    if (!rows || !isWanted) return;
    const ending = new AbortController();
    setReading('under way');
    void rows.loadWhole(ending.signal).then((isWhole) => {
      if (!ending.signal.aborted) setReading(isWhole ? 'done' : 'failed');
    });
    return () => ending.abort();
  }, [rows, isWanted, tries]);
  const tryAgain = () => setTries((count) => count + 1);
  return { reading, tryAgain };
}

/** What of the chat says the text, and which of the places is the current one. */
export function useMatches(text: string, viewport: FindViewport | null) {
  const [found, setFound] = useState(NOTHING_FOUND);
  const direction = useRef<1 | -1>(1);
  /** The current match has not been shown yet; afterwards the user may scroll away from it. */
  const isSought = useRef(false);
  const isNew = text !== found.text;
  const rows = viewport?.rows;
  const { reading, tryAgain } = useReading(rows, text !== '');

  const find = (): Found => {
    if (!text) return NOTHING_FOUND;
    if (rows) return { text, reading, rows: findInRows(rows, text), current: 0 };
    const transcript = document.querySelector(TRANSCRIPT);
    const ranges = transcript ? findTextRanges(transcript, text) : [];
    const page = { key: '', count: ranges.length, ranges };
    return { text, reading: 'done', rows: [page], current: 0 };
  };
  const search = useEffectEvent(() => {
    isSought.current = true;
    direction.current = 1;
    setFound(find());
    if (reading === 'failed') tryAgain();
  });
  const searchAgain = useEffectEvent(() => {
    if (!rows) return;
    const again = findInRows(rows, found.text, found);
    setFound({ ...findAgain(found, again, direction.current), reading });
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: each letter begins the pause anew
  useEffect(() => {
    if (!isNew) return;
    const timer = setTimeout(() => search(), TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [text, isNew]);

  useEffect(() => {
    if (!rows || !found.text) return;
    const redrawn = createThrottle(REDRAWN_PAUSE_MS, () => searchAgain());
    const unsubscribe = rows.subscribe(redrawn.ask);
    return () => {
      unsubscribe();
      redrawn.stop();
    };
  }, [found.text, rows]);

  // What was read last is there by now.
  const isBehind = !isNew && found.text !== '' && found.reading !== reading;
  useEffect(() => {
    if (isBehind) searchAgain();
  }, [isBehind]);

  useEffect(() => {
    const match = currentMatch(found);
    const isDrawn = match instanceof Range;
    highlightMatches(rangesOf(found), isDrawn ? match : null);
    if (!isSought.current) return;
    isSought.current = match ? !isDrawn : found.reading === 'under way';
    if (isDrawn) viewport?.revealRange(match);
    else if (match) viewport?.rows?.reveal(match.rowKey);
  }, [found, viewport]);

  return {
    found,
    /** The text has not been searched yet. */
    isNew,
    stepBy(by: 1 | -1) {
      isSought.current = true;
      direction.current = by;
      setFound(stepFrom(isNew ? find() : found, by));
    },
  };
}
