import type { CodeWords } from './code-words';
import { findWords } from './highlighter';

/** Reads code beside the page, which a long file would hold up. */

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
  const words = findWords(code, language);
  const answer = { id, words } satisfies HighlightAnswer;
  postMessage(answer, { transfer: words ? [words.ends.buffer, words.kinds.buffer] : [] });
});
