import type { highlight } from './highlighter';
import { whenIdle } from './idle-moments';

/** A text's words with the classes that colour them; null for a text that stays plain. */
export type CodeWords = ReturnType<typeof highlight>;

const KEPT_TEXTS = 50;
/** Colouring more would hold up the page. */
const LONGEST_CODE = 12_000;
const LONGEST_LINE = 10_000;

export const hasLongLine = (code: string) =>
  code.length > LONGEST_LINE && code.split('\n').some((line) => line.length > LONGEST_LINE);

/** Keeps what was coloured last: a transcript shows the same code again and again. */
export function createCodeCache(colour: typeof highlight) {
  const kept = new Map<string, CodeWords>();
  const find = (code: string, language: string) => {
    const key = `${language}\0${code}`;
    const words = kept.get(key);
    if (words === undefined) return undefined;
    kept.delete(key);
    kept.set(key, words);
    return words;
  };
  return {
    /** Undefined for what was never coloured, or long ago. */
    find,
    highlight(code: string, language: string): CodeWords {
      const known = find(code, language);
      if (known !== undefined) return known;
      const words = colour(code, language);
      kept.set(`${language}\0${code}`, words);
      const [oldest] = kept.keys();
      if (kept.size > KEPT_TEXTS && oldest !== undefined) kept.delete(oldest);
      return words;
    },
  };
}

let cache: ReturnType<typeof createCodeCache> | undefined;

async function loadCache() {
  const { highlight } = await import('./highlighter');
  cache ??= createCodeCache(highlight);
  return cache;
}

export const findColoured = (code: string, language: string) => cache?.find(code, language);

/** Colours the code in an idle moment, unless it is called off before. */
export function colourWhenIdle(
  code: string,
  language: string,
  onColoured: (words: CodeWords) => void,
): () => void {
  if (code.length > LONGEST_CODE || hasLongLine(code)) return () => {};
  let isWanted = true;
  const colour = async () => {
    const loaded = await loadCache();
    if (isWanted) callOff = whenIdle(() => onColoured(loaded.highlight(code, language)));
  };
  let callOff = () => {
    isWanted = false;
  };
  // Code can be read without colours, too.
  colour().catch((error) => console.warn('Code stays without colours:', error));
  return () => callOff();
}
