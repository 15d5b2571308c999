import { useEffect, useMemo, useState } from 'react';
import type { CodeWords } from './code-words';
import { highlightCache } from './highlight-cache';
import { runWhenIdle } from './run-when-idle';

/**
 * Returns the words of the code for syntax highlighting. Null until they are known and the page is idle, and for code
 * without a known language.
 */
export function useCodeWords(code: string, language: string | null | undefined): CodeWords | null {
  const [found, setFound] = useState<{ code: string; language: string; words: CodeWords | null }>();
  const words = useMemo(() => {
    if (!language) return null;
    const isFound = found?.code === code && found.language === language;
    return isFound ? found.words : highlightCache.find(code, language);
  }, [code, language, found]);

  const isMissing = words === undefined;
  useEffect(() => {
    if (!isMissing || !language) return;
    let cancel: (() => void) | null = () => {};
    void highlightCache.highlight(code, language).then((colouredWords) => {
      if (cancel) cancel = runWhenIdle(() => setFound({ code, language, words: colouredWords }));
    });
    return () => {
      cancel?.();
      cancel = null;
    };
  }, [code, language, isMissing]);
  return words ?? null;
}
