import { useEffect, useState } from 'react';
import { splitIntoWords } from '../../../../base/common/unspaced-scripts';
import { noteNewWords } from '../../conversation/thread/frame-queue';
import { prefersReducedMotion } from '../../kit';
import { useLatest } from '../../kit/use-latest';

const TICK_MS = 80;
/** Of what is still hidden, so that a long text doesn't lag behind. */
const SHARE = 1 / 12;

/** A row that leaves the page and comes back goes on where it was. */
let lastRevealed = '';

/** How much of the revealed text still holds: the text can also have been replaced. */
function keptOf(revealed: string, text: string): string {
  if (text.startsWith(revealed)) return revealed;
  return revealed.startsWith(text) ? text : '';
}

export function revealWords(text: string, revealed: string): string {
  const kept = keptOf(revealed, text);
  const words = splitIntoWords(text.slice(kept.length));
  return kept + words.slice(0, Math.max(1, Math.ceil(words.length * SHARE))).join('');
}

/** What to show of a text that arrives in bursts: words that come at a steady pace. */
export function useWordReveal(text: string, isStreaming: boolean): string {
  const latestText = useLatest(text);
  const begin = () => (prefersReducedMotion() ? text : keptOf(lastRevealed, text));
  const [revealed, setRevealed] = useState(begin);
  const latestRevealed = useLatest(revealed);

  useEffect(() => {
    if (!isStreaming) return;
    let shown = latestRevealed();
    const timer = setInterval(() => {
      shown = prefersReducedMotion() ? latestText() : revealWords(latestText(), shown);
      lastRevealed = shown;
      setRevealed(shown);
      noteNewWords();
    }, TICK_MS);
    return () => clearInterval(timer);
  }, [isStreaming, latestText, latestRevealed]);

  return isStreaming ? keptOf(revealed, text) : text;
}
