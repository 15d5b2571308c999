import type { CodeTokens } from './code-words';
import type { HighlightAnswer, HighlightRequest } from './highlight-worker';

const MAX_CACHED_TEXTS = 50;
const MAX_LINE_LENGTH = 10_000;
/**
 * The time limit for highlighting a text. Without it, some texts would keep the highlighter busy practically forever.
 */
const TIMEOUT_MS = 10_000;

export function hasLongLine(code: string): boolean {
  let start = 0;
  while (code.length - start > MAX_LINE_LENGTH) {
    const end = code.lastIndexOf('\n', start + MAX_LINE_LENGTH);
    if (end < start) return true;
    start = end + 1;
  }
  return false;
}

interface PendingRequest {
  request: HighlightRequest;
  settle(words: CodeTokens | null): void;
}

let worker: Worker | null = null;
let lastId = 0;
let timeout: ReturnType<typeof setTimeout> | undefined;
/** The requests to which the worker hasn't responded yet. The worker processes one request at a time, in this order. */
const pending = new Map<number, PendingRequest>();

function settle(id: number, words: CodeTokens | null): void {
  pending.get(id)?.settle(words);
  pending.delete(id);
  restartTimeout();
}

function restartTimeout(): void {
  clearTimeout(timeout);
  const [currentRequest] = pending.values();
  if (currentRequest) timeout = setTimeout(() => skip(currentRequest.request), TIMEOUT_MS);
}

function endWorker(reason: string): void {
  console.warn('Code is shown without syntax highlighting:', reason);
  worker?.terminate();
  worker = null;
}

/**
 * Gives up on a text that takes too long to highlight. Terminates its worker, and sends the following texts to a new
 * one.
 */
function skip({ id, language }: HighlightRequest): void {
  endWorker(`${language} took too long.`);
  settle(id, null);
  for (const { request } of pending.values()) post(request);
}

/** Stops the failed worker, and completes all pending requests without a result. Their code stays uncolored. */
function giveUp(reason: string): void {
  endWorker(reason);
  for (const id of Array.from(pending.keys())) settle(id, null);
}

function startWorker(): Worker {
  const started = new Worker(new URL('./highlight-worker.ts', import.meta.url), { type: 'module' });
  started.onmessage = ({ data }: MessageEvent<HighlightAnswer>) => settle(data.id, data.words);
  started.onerror = ({ message }) =>
    giveUp(message || 'The syntax highlighter could not be loaded.');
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

function tokenizeInWorker(code: string, language: string): Promise<CodeTokens | null> {
  const request = { id: ++lastId, code, language };
  return new Promise((resolve) => {
    pending.set(request.id, { request, settle: resolve });
    if (pending.size === 1) restartTimeout();
    post(request);
  });
}

/** Creates a cache of highlighted code, because a transcript often shows the same code again. */
export function createHighlightCache(tokenize: typeof tokenizeInWorker) {
  // An array, because a map would need keys that contain a copy of the code, which may be very long.
  const entries: { code: string; language: string; words: CodeTokens | null }[] = [];
  /** Returns undefined if the code isn't in the cache. */
  const find = (code: string, language: string) => {
    const index = entries.findIndex((entry) => entry.language === language && entry.code === code);
    const entry = entries[index];
    if (!entry) return undefined;
    // Remove the entry here and add it again at the end, because the first entries are evicted.
    entries.splice(index, 1);
    entries.push(entry);
    return entry.words;
  };
  return {
    find,
    async highlight(code: string, language: string): Promise<CodeTokens | null> {
      const cachedWords = find(code, language);
      if (cachedWords !== undefined) return cachedWords;
      const words = hasLongLine(code) ? null : await tokenize(code, language);
      entries.push({ code, language, words });
      if (entries.length > MAX_CACHED_TEXTS) entries.shift();
      return words;
    },
  };
}

export const highlightCache = createHighlightCache(tokenizeInWorker);
