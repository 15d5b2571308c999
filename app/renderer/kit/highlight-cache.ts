import type { CodeWords } from './code-words';
import type { HighlightAnswer, HighlightRequest } from './highlight-worker';

const MAX_CACHED_TEXTS = 50;
const MAX_LINE_LENGTH = 10_000;
/** The time limit for highlighting one text. Some texts would keep the highlighter busy practically forever. */
const TIMEOUT_MS = 10_000;

export function hasLongLine(code: string): boolean {
  let start = 0;
  // Skips as many whole lines at once as fit into the limit.
  while (code.length - start > MAX_LINE_LENGTH) {
    const end = code.lastIndexOf('\n', start + MAX_LINE_LENGTH);
    if (end < start) return true;
    start = end + 1;
  }
  return false;
}

interface PendingRequest {
  request: HighlightRequest;
  settle(words: CodeWords | null): void;
}

let worker: Worker | null = null;
let lastId = 0;
let timeout: ReturnType<typeof setTimeout> | undefined;
/** The requests that the worker hasn't answered yet. It processes them one at a time, in this order. */
const pending = new Map<number, PendingRequest>();

function settle(id: number, words: CodeWords | null): void {
  pending.get(id)?.settle(words);
  pending.delete(id);
  restartTimeout();
}

function restartTimeout(): void {
  clearTimeout(timeout);
  const [first] = pending.values();
  if (first) timeout = setTimeout(() => skip(first.request), TIMEOUT_MS);
}

function endWorker(reason: string): void {
  console.warn('Code is shown without syntax highlighting:', reason);
  worker?.terminate();
  worker = null;
}

/** Gives up on a text that takes too long to highlight. The texts after it are sent to a new worker. */
function skip({ id, language }: HighlightRequest): void {
  endWorker(`${language} took too long.`);
  settle(id, null);
  for (const { request } of pending.values()) post(request);
}

/** Ends all requests without a result, so that their code stays uncolored. Called if the worker has failed. */
function giveUp(reason: string): void {
  endWorker(reason);
  for (const id of Array.from(pending.keys())) settle(id, null);
}

function startWorker(): Worker {
  const started = new Worker(new URL('./highlight-worker.ts', import.meta.url), { type: 'module' });
  started.onmessage = ({ data }: MessageEvent<HighlightAnswer>) => settle(data.id, data.words);
  started.onerror = ({ message }) => giveUp(message || 'The highlighter could not be loaded.');
  return started;
}

function post(request: HighlightRequest): void {
  try {
    worker ??= startWorker();
    worker.postMessage(request);
  } catch (error) {
    giveUp(String(error));
  }
}

function findWordsInWorker(code: string, language: string): Promise<CodeWords | null> {
  const request = { id: ++lastId, code, language };
  return new Promise((resolve) => {
    pending.set(request.id, { request, settle: resolve });
    if (pending.size === 1) restartTimeout();
    post(request);
  });
}

/** Creates a cache of highlighted code, because a transcript often shows the same code again. */
export function createHighlightCache(findWords: typeof findWordsInWorker) {
  // A list, because the key of a map would need a copy of the code, which may be very long.
  const kept: { code: string; language: string; words: CodeWords | null }[] = [];
  /** Returns undefined if the code isn't in the cache. */
  const find = (code: string, language: string) => {
    const index = kept.findIndex((held) => held.language === language && held.code === code);
    const [held] = index < 0 ? [] : kept.splice(index, 1);
    if (held) kept.push(held);
    return held?.words;
  };
  return {
    find,
    async highlight(code: string, language: string): Promise<CodeWords | null> {
      const known = find(code, language);
      if (known !== undefined) return known;
      const words = hasLongLine(code) ? null : await findWords(code, language);
      kept.push({ code, language, words });
      if (kept.length > MAX_CACHED_TEXTS) kept.shift();
      return words;
    },
  };
}

export const highlightCache = createHighlightCache(findWordsInWorker);
