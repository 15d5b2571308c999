import { useEffect, useMemo, useState } from 'react';
import { codeColours } from './code-colours';
import type { CodeWords } from './code-words';
import { whenIdle } from './idle-moments';

/**
 * The words of this code, once they are known and the page has time to draw them. Without a
 * language, and in one that nobody knows, the code stays plain.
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
    let callOff: (() => void) | null = () => {};
    void codeColours.colour(code, language).then((colouredWords) => {
      if (callOff) callOff = whenIdle(() => setFound({ code, language, words: colouredWords }));
    });
    return () => {
      callOff?.();
      callOff = null;
    };
  }, [code, language, isMissing]);
  return words ?? null;
}
