import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { type CodeWords, colourWhenIdle, findColoured } from './code-colours';

const draw = (words: NonNullable<CodeWords>): ReactNode[] =>
  words.map((word, index) => {
    if (word.type === 'text') return word.value;
    if (word.type !== 'element') return null;
    const { className } = word.properties;
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: a word is known by its place
      <span key={index} className={Array.isArray(className) ? className.join(' ') : undefined}>
        {draw(word.children)}
      </span>
    );
  });

interface HighlightedCodeProps {
  code: string;
  /** Without one, and in one that nobody knows, the code stays plain. */
  language?: string | null;
}

/**
 * Code in the colours of its language, for an element that gives it font and ground. The colours
 * come when the page has time for them.
 */
export function HighlightedCode({ code, language }: HighlightedCodeProps) {
  const [coloured, setColoured] = useState<{ code: string; language: string; words: CodeWords }>();
  const words = useMemo(() => {
    if (!language) return null;
    const isDone = coloured?.code === code && coloured.language === language;
    return isDone ? coloured.words : findColoured(code, language);
  }, [code, language, coloured]);

  const isMissing = words === undefined;
  useEffect(() => {
    if (!isMissing || !language) return;
    return colourWhenIdle(code, language, (found) => setColoured({ code, language, words: found }));
  }, [code, language, isMissing]);

  const drawn = useMemo(() => words && draw(words), [words]);
  // Many words are laid out far faster in a new element than in the old one.
  return drawn ? <span key="coloured">{drawn}</span> : <span key="plain">{code}</span>;
}
