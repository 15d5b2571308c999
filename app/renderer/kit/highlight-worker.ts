import type { CodeWords } from './code-words';
import { findCodeWords } from './highlighter';

/** A request to highlight code in a worker. In the page itself, highlighting a long text would block the window. */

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
