import type { CodeWords } from './code-words';
import type { HighlightAnswer, HighlightRequest } from './highlight-worker';

const KEPT_TEXTS = 50;
const LONGEST_LINE = 10_000;
/** Some patterns need for ever for some texts. */
const PATIENCE_MS = 10_000;

export const hasLongLine = (code: string) =>
  code.length > LONGEST_LINE && code.split('\n').some((line) => line.length > LONGEST_LINE);

let worker: Worker | null = null;
let lastId = 0;
const asked = new Map<number, (words: CodeWords | null) => void>();

/** Whoever waits gets the code without colours; it can be read without them, too. */
function giveUp(reason: string): void {
  console.warn('Code stays without colours:', reason);
  worker?.terminate();
  worker = null;
  for (const settle of asked.values()) settle(null);
  asked.clear();
}

function startWorker(): Worker {
  const started = new Worker(new URL('./highlight-worker.ts', import.meta.url), { type: 'module' });
  started.onmessage = ({ data }: MessageEvent<HighlightAnswer>) => {
    asked.get(data.id)?.(data.words);
    asked.delete(data.id);
  };
  started.onerror = ({ message }) => giveUp(message || 'The highlighter could not be loaded.');
  return started;
}

function findWordsInWorker(code: string, language: string): Promise<CodeWords | null> {
  const id = ++lastId;
  return new Promise((resolve) => {
    const timeout = setTimeout(() => giveUp(`${language} took too long.`), PATIENCE_MS);
    asked.set(id, (words) => {
      clearTimeout(timeout);
      resolve(words);
    });
    try {
      worker ??= startWorker();
      worker.postMessage({ id, code, language } satisfies HighlightRequest);
    } catch (error) {
      giveUp(String(error));
    }
  });
}

/** Keeps what was coloured last: a transcript shows the same code again and again. */
export function createCodeCache(findWords: typeof findWordsInWorker) {
  const kept = new Map<string, CodeWords | null>();
  const keyOf = (code: string, language: string) => `${language}\0${code}`;
  /** Undefined for what was never coloured, or long ago. */
  const find = (code: string, language: string) => {
    const key = keyOf(code, language);
    const words = kept.get(key);
    if (words === undefined) return undefined;
    kept.delete(key);
    kept.set(key, words);
    return words;
  };
  return {
    find,
    async colour(code: string, language: string): Promise<CodeWords | null> {
      const known = find(code, language);
      if (known !== undefined) return known;
      const words = hasLongLine(code) ? null : await findWords(code, language);
      kept.set(keyOf(code, language), words);
      const [oldest] = kept.keys();
      if (kept.size > KEPT_TEXTS && oldest !== undefined) kept.delete(oldest);
      return words;
    },
  };
}

export const codeColours = createCodeCache(findWordsInWorker);
