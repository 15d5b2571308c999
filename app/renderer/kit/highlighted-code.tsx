import { type CSSProperties, memo, type ReactNode, useMemo } from 'react';
import { hasLongLine } from './code-colours';
import { type CodeWords, wordsBetween } from './code-words';
import { useCodeWords } from './use-code-words';

/** So much can be drawn in colours at once without holding up the page. */
const LONGEST_CODE = 12_000;

/** For places where what is out of sight isn't laid out. */
const roomOf = (piece: string) => ({ '--characters': piece.length }) as CSSProperties;

/** A very long line is laid out many times faster in pieces. */
const drawPlain = (code: string): ReactNode =>
  hasLongLine(code)
    ? code.match(/\n+|[^\n]{1,1000}/g)?.map((piece, index) =>
        piece.startsWith('\n') ? (
          piece
        ) : (
          // biome-ignore lint/suspicious/noArrayIndexKey: a piece is known by its place
          <span key={index} className="code-piece" style={roomOf(piece)}>
            {piece}
          </span>
        ),
      )
    : code;

interface CodePartProps {
  code: string;
  words: CodeWords | null;
  from?: number;
  to?: number;
}

/** A part of a code whose words are known, or not yet. */
export const CodePart = memo(function CodePart({
  code,
  words,
  from = 0,
  to = code.length,
}: CodePartProps) {
  const drawn = useMemo(() => {
    if (!words) return drawPlain(code.slice(from, to));
    return wordsBetween(code, words, from, to).map(({ start, text, kind }) =>
      // Half of all words are brackets, commas and the like, in the colour of the text around them.
      kind === 'plain' ? (
        text
      ) : (
        <span key={start} className={`code-word code-word--${kind}`}>
          {text}
        </span>
      ),
    );
  }, [code, words, from, to]);
  // Many words are laid out far faster in a new element than in the old one.
  return <span key={words ? 'coloured' : 'plain'}>{drawn}</span>;
});

interface HighlightedCodeProps {
  code: string;
  language?: string | null;
}

/** Code in the colours of its language, for an element that gives it font and ground. */
export function HighlightedCode({ code, language }: HighlightedCodeProps) {
  const words = useCodeWords(code, code.length > LONGEST_CODE ? null : language);
  return <CodePart code={code} words={words} />;
}
