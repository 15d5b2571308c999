import type { CodeTokens } from './code-words';
import { tokenizeCode } from './highlighter';

/** Highlights code in a worker, because highlighting a long text in the page itself would block the window. */

export interface HighlightRequest {
  id: number;
  code: string;
  language: string;
}

export interface HighlightAnswer {
  id: number;
  words: CodeTokens | null;
}

addEventListener('message', ({ data: { id, code, language } }: MessageEvent<HighlightRequest>) => {
  const words = tokenizeCode(code, language);
  const answer = { id, words } satisfies HighlightAnswer;
  postMessage(answer, { transfer: words ? [words.ends.buffer, words.kinds.buffer] : [] });
});
