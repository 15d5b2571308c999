import { useEffect, useState } from 'react';
import { splitIntoWords } from '../../../../base/common/unspaced-scripts';
import { delayQueuedUpdatesWhileTextRenders } from '../../conversation/thread/frame-queue';
import { prefersReducedMotion } from '../../kit';
import { useLatest } from '../../kit/use-latest';

const TICK_MS = 80;
const SHARE = 1 / 12;

let lastRevealed = '';

function findValidPart(revealed: string, text: string): string {
  if (text.startsWith(revealed)) return revealed;
  return revealed.startsWith(text) ? text : '';
}

export function revealNextWords(fullText: string, revealedText: string): string {
  const validPart = findValidPart(revealedText, fullText);
  const words = splitIntoWords(fullText.slice(validPart.length));
  return validPart + words.slice(0, Math.max(1, Math.ceil(words.length * SHARE))).join('');
}

/**
 * Returns the part of a streaming text that is shown. The text arrives in bursts, but its words appear at a steady
 * pace.
 */
export function useWordReveal(text: string, isStreaming: boolean): string {
  const latestText = useLatest(text);
  const [revealed, setRevealed] = useState(() =>
    prefersReducedMotion() ? text : findValidPart(lastRevealed, text),
  );
  const latestRevealed = useLatest(revealed);

  useEffect(() => {
    if (!isStreaming) return;
    let visibleText = latestRevealed();
    const timer = setInterval(() => {
      visibleText = prefersReducedMotion()
        ? latestText()
        : revealNextWords(latestText(), visibleText);
      // Stores the text that is already visible, so that the animation continues from there if the component is created
      // again.
      lastRevealed = visibleText;
      setRevealed(visibleText);
      // Delays all updates except the answer's text, so that they aren't rendered in the same frame as that text.
      delayQueuedUpdatesWhileTextRenders();
    }, TICK_MS);
    return () => clearInterval(timer);
  }, [isStreaming, latestText, latestRevealed]);

  return isStreaming ? findValidPart(revealed, text) : text;
}
