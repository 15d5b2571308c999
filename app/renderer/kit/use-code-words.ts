import { useEffect, useMemo, useState } from 'react';
import { codeColours } from './code-colours';
import type { CodeWords } from './code-words';
import { whenIdle } from './idle-moments';

/**
 * Returns the words of the code for syntax highlighting. Null until they are known and the page is idle, and for code
 * without a known language.
 */
export function useCodeWords(code: string, language: string | null | undefined): CodeWords | null {
  const [found, setFound] = useState<{ code: string; language: string; words: CodeWords | null }>();
  const words = useMemo(() => {
    if (!language) return null;
    const isFound = found?.code === code && found.language === language;
    return isFound ? found.words : codeColours.find(code, language);
  }, [code, language, found]);

  const isMissing = words === undefined;
  useEffect(() => {
    if (!isMissing || !language) return;
    let cancel: (() => void) | null = () => {};
    void codeColours.colour(code, language).then((colouredWords) => {
      if (cancel) cancel = whenIdle(() => setFound({ code, language, words: colouredWords }));
    });
    return () => {
      cancel?.();
      cancel = null;
    };
  }, [code, language, isMissing]);
  return words ?? null;
}
