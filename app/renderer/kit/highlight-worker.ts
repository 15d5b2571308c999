import type { CodeWords } from './code-words';
import { findCodeWords } from './highlighter';

/** Highlights code in a worker, because highlighting a long text in the page itself would block the window. */

export interface HighlightRequest {
  id: number;
  code: string;
  language: string;
}

export interface HighlightAnswer {
  id: number;
  words: CodeWords | null;
}

addEventListener('message', ({ data: { id, code, language } }: MessageEvent<HighlightRequest>) => {
  const words = findCodeWords(code, language);
  const answer = { id, words } satisfies HighlightAnswer;
  postMessage(answer, { transfer: words ? [words.ends.buffer, words.kinds.buffer] : [] });
});
