import { useEffect, useMemo, useState } from 'react';
import type { CodeTokens } from './code-words';
import { highlightCache } from './highlight-cache';
import { runWhenIdle } from './run-when-idle';

/**
 * Returns the tokens of the code for syntax highlighting. Returns null until highlighting has finished and the page is
 * idle, or if the language is unknown.
 */
export function useCodeTokens(
  code: string,
  language: string | null | undefined,
): CodeTokens | null {
  const [result, setResult] = useState<{
    code: string;
    language: string;
    tokens: CodeTokens | null;
  }>();
  const tokens = useMemo(() => {
    if (!language) return null;
    const isFound = result?.code === code && result.language === language;
    return isFound ? result.tokens : highlightCache.find(code, language);
  }, [code, language, result]);

  // Undefined means that the code hasn't been highlighted yet, and null that it can't be highlighted.
  const isMissing = tokens === undefined;
  useEffect(() => {
    if (!isMissing || !language) return;
    let isCanceled = false;
    let cancelUpdate = () => {};
    void highlightCache.highlight(code, language).then((newTokens) => {
      if (isCanceled) return;
      cancelUpdate = runWhenIdle(() => setResult({ code, language, tokens: newTokens }));
    });
    return () => {
      isCanceled = true;
      cancelUpdate();
    };
  }, [code, language, isMissing]);
  return tokens ?? null;
}
