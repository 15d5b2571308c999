import { memo, type RefObject, useEffect, useMemo, useRef, useState } from 'react';
import { CodePart } from '../../kit/highlighted-code';
import { useCodeTokens } from '../../kit/use-code-words';
import { type DiffLine, getLineNumber } from './parse-unified-diff-lines';
import { splitDiffSides } from './split-diff-sides';

/** A diff with at least this number of lines is rendered in steps, while the user scrolls. */
const MANY_LINES = 400;
const FIRST_LINES = 80;
const MORE_LINES = 120;
const NEAR_PX = 900;

/** Returns the number of lines to render. It increases when the user scrolls near the end of the rendered lines. */
function useLinesShown(total: number, end: RefObject<HTMLElement | null>): number {
  const [shownCount, setShownCount] = useState(total < MANY_LINES ? total : FIRST_LINES);
  const isMore = shownCount < total;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the end has moved when more lines are shown
  useEffect(() => {
    if (!isMore || !end.current) return;
    const observer = new IntersectionObserver(
      ([entry]) => {
        if (entry?.isIntersecting) setShownCount((count) => Math.min(count + MORE_LINES, total));
      },
      { rootMargin: `${NEAR_PX}px 0px` },
    );
    observer.observe(end.current);
    return () => observer.disconnect();
  }, [end, isMore, shownCount, total]);
  return shownCount;
}

interface DiffLineRowProps {
  line: DiffLine;
  code: string;
  words: Parameters<typeof CodePart>[0]['words'];
  from: number;
  to: number;
}

const DiffLineRow = memo(function DiffLineRow({ line, ...part }: DiffLineRowProps) {
  return (
    <div className={`diff-viewer__line diff-viewer__line--${line.kind}`}>
      <span className="diff-viewer__number">
        {line.kind === 'hunk-break' ? '···' : getLineNumber(line)}
      </span>
      <code>{line.kind !== 'hunk-break' && <CodePart {...part} />}</code>
    </div>
  );
});

/** Shows the lines of one file's diff. Needs a new `key` for each diff. */
export function DiffLines({ lines, language }: { lines: DiffLine[]; language: string }) {
  const end = useRef<HTMLParagraphElement>(null);
  const shownCount = useLinesShown(lines.length, end);
  // Highlights the old and the new text as a whole, because single lines can't be highlighted correctly. `places` says
  // where each diff line is in these texts.
  const { before, after, places } = useMemo(() => splitDiffSides(lines), [lines]);
  const sides = {
    before: { code: before, words: useCodeTokens(before, language) },
    after: { code: after, words: useCodeTokens(after, language) },
  };
  const digits = String(
    lines.reduce((highest, line) => Math.max(highest, getLineNumber(line) ?? 0), 0),
  ).length;
  return (
    <div style={{ '--digits': digits } as React.CSSProperties}>
      {lines.slice(0, shownCount).map((line, index) => {
        const { side, from, to } = places[index] ?? { side: 'after' as const, from: 0, to: 0 };
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a diff never change
          <DiffLineRow key={index} line={line} {...sides[side]} from={from} to={to} />
        );
      })}
      {shownCount < lines.length && (
        <p ref={end} className="diff-viewer__more">
          Showing {shownCount.toLocaleString()} of {lines.length.toLocaleString()} diff lines
        </p>
      )}
    </div>
  );
}
