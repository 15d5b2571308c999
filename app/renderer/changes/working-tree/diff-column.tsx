import { type CSSProperties, memo, useRef, useSyncExternalStore } from 'react';
import { CodePart } from '../../kit/highlighted-code';
import { MarkedText } from '../../kit/marked-text';
import type { HunkLine } from '../../transcript/files/read-hunks';
import { ROW_HEIGHT } from './card-layout';
import { type DiffRow, isHunk } from './diff-columns';
import { ROW_ATTRIBUTE, selectedText, selectionStore, textOfRow } from './diff-selection';
import type { FileColours } from './use-file-colours';

const MARKS: Partial<Record<HunkLine['kind'], string>> = { add: '+', remove: '−' };

const kindOf = (row: DiffRow | undefined): string =>
  row ? (isHunk(row) ? 'hunk' : row.kind) : 'empty';

interface RowProps {
  row: DiffRow;
  index: number;
  colours: FileColours;
  searched: string;
}

const Row = memo(function Row({ row, index, colours, searched }: RowProps) {
  const text = textOfRow(row);
  const place = row && !isHunk(row) && row.kind !== 'meta' ? colours.placeOf(row) : undefined;
  const side = place && colours.texts[place.side];
  return (
    <div
      className={`diff-row diff-row--${kindOf(row)}`}
      style={{ top: index * ROW_HEIGHT }}
      {...{ [ROW_ATTRIBUTE]: index }}
    >
      {searched ? (
        <MarkedText text={text} searched={searched} />
      ) : side?.words ? (
        <CodePart code={side.code} words={side.words} from={place?.from} to={place?.to} />
      ) : (
        text
      )}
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

/** Rows that follow each other on one ground, as one text: nothing is drawn faster. */
function RowRuns({ rows, from, to, className, textOf }: RowRunsProps) {
  const runs: { start: number; kind: string; lines: string[] }[] = [];
  for (let index = from; index < to; index++) {
    const row = rows[index] ?? null;
    const kind = kindOf(row);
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

/** The numbers and marks of the lines, which stay where they are while long lines are scrolled. */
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
  /** For screen readers. */
  label: string;
  rows: readonly DiffRow[];
  /** Which of a line's two numbers is shown. */
  side: 'before' | 'after';
  /** The rows that are drawn. */
  from: number;
  to: number;
  /** After a leap the lines are first one plain text. */
  isPlain: boolean;
  colours: FileColours;
  /** Of the longest line, in characters. */
  width: number;
  searched: string;
  digits: number;
}

/** Lines of a diff with their numbers. Only those near the reader are on the page. */
export function DiffColumn(props: DiffColumnProps) {
  const { label, rows, side, from, to, isPlain, colours, width, searched, digits } = props;
  const lines = useRef<HTMLDivElement>(null);
  const heldRows = useSyncExternalStore(selectionStore.subscribe, () => {
    const ends = selectionStore.getSnapshot();
    return ends && ends[0].column === lines.current ? ends.map(({ row }) => row).join(' ') : '';
  });
  const shown = new Set(heldRows ? heldRows.split(' ').map(Number) : []);
  if (!isPlain) for (let index = from; index < to; index++) shown.add(index);
  return (
    <div className="diff-column" style={{ '--digits': digits } as CSSProperties}>
      <Gutter {...{ rows, from, to, side, digits }} />
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: long lines are scrolled by keyboard, too */}
      {/* biome-ignore lint/a11y/useSemanticElements: a set of fields it is not */}
      <div className="diff-column__scroller" role="group" aria-label={label} tabIndex={0}>
        <div
          ref={lines}
          className="diff-column__lines"
          style={{ '--characters': width } as CSSProperties}
          onCopy={(event) => {
            const ends = selectionStore.getSnapshot();
            if (ends?.[0].column !== event.currentTarget) return;
            if (document.getSelection()?.isCollapsed) return;
            event.clipboardData.setData('text/plain', selectedText(rows, ends));
            event.preventDefault();
          }}
        >
          {isPlain && <RowRuns className="diff-row" textOf={textOfRow} {...{ rows, from, to }} />}
          {[...shown]
            .sort((a, b) => a - b)
            .map((index) => (
              <Row key={index} row={rows[index] ?? null} {...{ index, colours, searched }} />
            ))}
        </div>
      </div>
    </div>
  );
}
