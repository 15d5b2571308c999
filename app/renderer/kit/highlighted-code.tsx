import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { type CodeWords, colourWhenIdle, findColoured, hasLongLine } from './code-colours';

type Word = NonNullable<CodeWords>[number];

const textOf = (word: Word): string => {
  if (word.type === 'text') return word.value;
  return word.type === 'element' ? word.children.map(textOf).join('') : '';
};

/** Half of all words are brackets, commas and the like, in the colour of the text around them. */
const isPlain = (word: Word & { type: 'element' }) =>
  [word.properties.className].flat().some((name) => name === 'punctuation' || name === 'operator');

function draw(words: readonly Word[], isNested = false): ReactNode[] {
  const drawn: ReactNode[] = [];
  let text = '';
  for (const word of words) {
    if (word.type !== 'element' || (!isNested && isPlain(word))) {
      text += textOf(word);
      continue;
    }
    drawn.push(
      text,
      <span key={drawn.length} className={[word.properties.className].flat().join(' ')}>
        {draw(word.children, true)}
      </span>,
    );
    text = '';
  }
  return [...drawn, text];
}

/** A very long line is laid out many times faster in pieces. */
const drawPlain = (code: string): ReactNode =>
  hasLongLine(code)
    ? code.match(/\n+|[^\n]{1,1000}/g)?.map((piece, index) =>
        piece.startsWith('\n') ? (
          piece
        ) : (
          // biome-ignore lint/suspicious/noArrayIndexKey: a piece is known by its place
          <span key={index} className="code-piece">
            {piece}
          </span>
        ),
      )
    : code;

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

  const drawn = useMemo(() => (words ? draw(words) : drawPlain(code)), [words, code]);
  // Many words are laid out far faster in a new element than in the old one.
  return <span key={words ? 'coloured' : 'plain'}>{drawn}</span>;
}
