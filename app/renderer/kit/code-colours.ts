import type { CodeWords } from './code-words';
import type { HighlightAnswer, HighlightRequest } from './highlight-worker';

const KEPT_TEXTS = 50;
const LONGEST_LINE = 10_000;
/** Some patterns need for ever for some texts. */
const PATIENCE_MS = 10_000;

export function hasLongLine(code: string): boolean {
  let start = 0;
  // From one line's beginning to the last one that is near enough, however many lie between them.
  while (code.length - start > LONGEST_LINE) {
    const end = code.lastIndexOf('\n', start + LONGEST_LINE);
    if (end < start) return true;
    start = end + 1;
  }
  return false;
}

interface AskedCode {
  request: HighlightRequest;
  settle(words: CodeWords | null): void;
}

let worker: Worker | null = null;
let lastId = 0;
let patience: ReturnType<typeof setTimeout> | undefined;
/** The worker reads them in this order, one at a time. */
const asked = new Map<number, AskedCode>();

function settle(id: number, words: CodeWords | null): void {
  asked.get(id)?.settle(words);
  asked.delete(id);
  waitForFirst();
}

function waitForFirst(): void {
  clearTimeout(patience);
  const [first] = asked.values();
  if (first) patience = setTimeout(() => skip(first.request), PATIENCE_MS);
}

function endWorker(reason: string): void {
  console.warn('Code stays without colours:', reason);
  worker?.terminate();
  worker = null;
}

/** What waits behind it is read by another worker. */
function skip({ id, language }: HighlightRequest): void {
  endWorker(`${language} took too long.`);
  settle(id, null);
  for (const { request } of asked.values()) post(request);
}

/** Whoever waits gets the code without colours; it can be read without them, too. */
function giveUp(reason: string): void {
  endWorker(reason);
  for (const id of Array.from(asked.keys())) settle(id, null);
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
    asked.set(request.id, { request, settle: resolve });
    if (asked.size === 1) waitForFirst();
    post(request);
  });
}

/** Keeps what was coloured last: a transcript shows the same code again and again. */
export function createCodeCache(findWords: typeof findWordsInWorker) {
  // A list, as a key made of both would be a copy of a text that may be very long.
  const kept: { code: string; language: string; words: CodeWords | null }[] = [];
  /** Undefined for what was never coloured, or long ago. */
  const find = (code: string, language: string) => {
    const place = kept.findIndex((held) => held.language === language && held.code === code);
    const [held] = place < 0 ? [] : kept.splice(place, 1);
    if (held) kept.push(held);
    return held?.words;
  };
  return {
    find,
    async colour(code: string, language: string): Promise<CodeWords | null> {
      const known = find(code, language);
      if (known !== undefined) return known;
      const words = hasLongLine(code) ? null : await findWords(code, language);
      kept.push({ code, language, words });
      if (kept.length > KEPT_TEXTS) kept.shift();
      return words;
    },
  };
}

export const codeColours = createCodeCache(findWordsInWorker);
