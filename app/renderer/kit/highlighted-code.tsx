import { type CSSProperties, memo, type ReactNode, useMemo } from 'react';
import { type CodeTokens, getTokensBetween } from './code-words';
import { hasLongLine } from './highlight-cache';
import { useCodeTokens } from './use-code-words';

/** The maximum length of code that can be shown in color without blocking the page. */
const MAX_HIGHLIGHTED_LENGTH = 12_000;

/**
 * Stores the length of the code in a style property. Some style sheets use it to estimate the height of code that is
 * scrolled out of view.
 */
const lengthStyle = (piece: string) => ({ '--characters': piece.length }) as CSSProperties;

/**
 * Returns code without colors. Splits very long lines into several elements, which the browser lays out many times
 * faster.
 */
const renderPlain = (code: string): ReactNode =>
  hasLongLine(code)
    ? code.match(/\n+|[^\n]{1,1000}/g)?.map((piece, index) =>
        piece.startsWith('\n') ? (
          piece
        ) : (
          // biome-ignore lint/suspicious/noArrayIndexKey: pieces have no ID, only their position in the line
          <span key={index} className="code-piece" style={lengthStyle(piece)}>
            {piece}
          </span>
        ),
      )
    : code;

interface CodePartProps {
  code: string;
  words: CodeTokens | null;
  from?: number;
  to?: number;
}

/** Renders a section of source code. It has no syntax highlighting while `words` is null. */
export const CodePart = memo(function CodePart({
  code,
  words,
  from = 0,
  to = code.length,
}: CodePartProps) {
  const renderedCode = useMemo(() => {
    if (!words) return renderPlain(code.slice(from, to));
    return getTokensBetween(code, words, from, to).map(({ start, text, kind }) =>
      // Tokens without a color, such as brackets and commas, need no element. They are about half of all tokens.
      kind === 'plain' ? (
        text
      ) : (
        <span key={start} className={`code-word code-word--${kind}`}>
          {text}
        </span>
      ),
    );
  }, [code, words, from, to]);
  // The new key makes React create a new element, because the browser lays out many tokens much faster in a new element
  // than in an existing one.
  return <span key={words ? 'coloured' : 'plain'}>{renderedCode}</span>;
});

interface HighlightedCodeProps {
  code: string;
  language?: string | null;
}

/** Code with syntax highlighting. The surrounding element determines font and background. */
export function HighlightedCode({ code, language }: HighlightedCodeProps) {
  const words = useCodeTokens(code, code.length > MAX_HIGHLIGHTED_LENGTH ? null : language);
  return <CodePart code={code} words={words} />;
}
