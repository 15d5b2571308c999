import { type CSSProperties, memo, useRef, useSyncExternalStore } from 'react';
import { CodePart } from '../../kit/highlighted-code';
import { TextWithHighlightedMatches } from '../../kit/text-with-matches';
import type { HunkLine } from '../../transcript/files/read-hunks';
import { ROW_HEIGHT } from './card-layout';
import { type DiffRow, isHunk } from './diff-columns';
import {
  getDiffRowText,
  getDiffSelection,
  getSelectedText,
  ROW_ATTRIBUTE,
  selectionStore,
} from './diff-selection';
import type { SyntaxColors } from './use-file-colors';

const MARKS: Partial<Record<HunkLine['kind'], string>> = { add: '+', remove: '−' };

function getRowKind(row: DiffRow | undefined): string {
  if (!row) return 'empty';
  return isHunk(row) ? 'hunk' : row.kind;
}

interface RowProps {
  row: DiffRow;
  index: number;
  colors: SyntaxColors;
  searched: string;
}

const Row = memo(function Row({ row, index, colors, searched }: RowProps) {
  const text = getDiffRowText(row);
  const place = row && !isHunk(row) && row.kind !== 'meta' ? colors.placeOf(row) : undefined;
  const side = place && colors.texts[place.side];
  const renderText = () => {
    if (searched) return <TextWithHighlightedMatches text={text} searchQuery={searched} />;
    if (!side?.words) return text;
    return <CodePart code={side.code} words={side.words} from={place?.from} to={place?.to} />;
  };
  return (
    <div
      className={`diff-row diff-row--${getRowKind(row)}`}
      style={{ top: index * ROW_HEIGHT }}
      {...{ [ROW_ATTRIBUTE]: index }}
    >
      {renderText()}
    </div>
  );
});

interface RowRange {
  rows: readonly DiffRow[];
  from: number;
  to: number;
}

interface RowRunsProps extends RowRange {
  className: string;
  textOf(row: DiffRow): string;
}

/**
 * Renders each run of consecutive rows of the same kind as one element with several lines of text, because one element
 * per row would be slower.
 */
function RowRuns({ rows, from, to, className, textOf }: RowRunsProps) {
  const runs: { start: number; kind: string; lines: string[] }[] = [];
  for (let index = from; index < to; index++) {
    const row = rows[index] ?? null;
    const kind = getRowKind(row);
    let run = runs.at(-1);
    if (run?.kind !== kind) {
      run = { start: index, kind, lines: [] };
      runs.push(run);
    }
    run.lines.push(textOf(row));
  }
  return runs.map(({ start, kind, lines }) => (
    <div
      key={start}
      className={`${className} ${className}--${kind}`}
      style={{ top: start * ROW_HEIGHT, height: lines.length * ROW_HEIGHT }}
    >
      {lines.join('\n')}
    </div>
  ));
}

interface GutterProps extends RowRange {
  side: 'before' | 'after';
  digits: number;
}

/** Shows the line numbers and the + and − signs, which stay in place while long lines are scrolled. */
const Gutter = memo(function Gutter({ side, digits, ...range }: GutterProps) {
  const textOf = (row: DiffRow) => {
    if (!row || isHunk(row)) return '';
    const number = side === 'before' ? (row.oldNum ?? row.newNum) : (row.newNum ?? row.oldNum);
    return `${String(number ?? '').padStart(digits)} ${MARKS[row.kind] ?? ' '}`;
  };
  return (
    <div className="diff-column__gutter" aria-hidden="true">
      <RowRuns className="diff-numbers" textOf={textOf} {...range} />
    </div>
  );
});

interface DiffColumnProps {
  /** The label for screen readers. */
  label: string;
  rows: readonly DiffRow[];
  /** Whether to show the line numbers from before or after the change. */
  side: 'before' | 'after';
  /** The range of rows to render. */
  from: number;
  to: number;
  /** Whether to show the lines without colors, which is faster. */
  isPlain: boolean;
  colors: SyntaxColors;
  /** The length of the longest line, in characters. */
  width: number;
  searched: string;
  digits: number;
}

/** Shows the lines of a diff with their numbers. Only rows in or near the visible area are rendered. */
export function DiffColumn(props: DiffColumnProps) {
  const { label, rows, side, from, to, isPlain, colors, width, searched, digits } = props;
  const lines = useRef<HTMLDivElement>(null);
  // The rows in which the selection begins and ends. They are joined to a string, because React would treat a new array
  // as a change.
  const selectionRows = useSyncExternalStore(selectionStore.subscribe, () => {
    // Doesn't read the store, because it is only updated after the next scroll event if the user scrolls right away.
    const selectionEnds = getDiffSelection();
    if (selectionEnds?.[0].column !== lines.current) return '';
    return selectionEnds.map(({ row }) => row).join(' ');
  });
  const separateRows = new Set(selectionRows ? selectionRows.split(' ').map(Number) : []);
  if (!isPlain) {
    for (let index = from; index < to; index++) separateRows.add(index);
  }
  return (
    <div className="diff-column" style={{ '--digits': digits } as CSSProperties}>
      <Gutter {...{ rows, from, to, side, digits }} />
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: allows scrolling long lines with the keyboard */}
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is only meant for forms */}
      <div className="diff-column__scroller" role="group" aria-label={label} tabIndex={0}>
        <div
          ref={lines}
          className="diff-column__lines"
          style={{ '--characters': width } as CSSProperties}
          onCopy={(event) => {
            const selectionEnds = selectionStore.getSnapshot();
            if (selectionEnds?.[0].column !== event.currentTarget) return;
            if (document.getSelection()?.isCollapsed) return;
            event.clipboardData.setData('text/plain', getSelectedText(rows, selectionEnds));
            event.preventDefault();
          }}
        >
          {isPlain && (
            <RowRuns className="diff-row" textOf={getDiffRowText} {...{ rows, from, to }} />
          )}
          {[...separateRows]
            .sort((a, b) => a - b)
            .map((index) => (
              <Row key={index} row={rows[index] ?? null} {...{ index, colors, searched }} />
            ))}
        </div>
      </div>
    </div>
  );
}
