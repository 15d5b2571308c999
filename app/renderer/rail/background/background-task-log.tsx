import { useLayoutEffect, useMemo, useRef, useState } from 'react';
import { observeSize } from '../../kit';
import { useKeepScrolledToEnd } from '../../kit/use-scroll-with-new-text';
import { useVirtualizedRows } from '../../kit/use-virtualized-rows';
import { CopyButton } from '../../transcript/copy-button';
import { type BackgroundTaskEntry, getTaskLog, isRunningTask } from './background-tasks';
import { convertTerminalOutputToPlainText, splitLogIntoRows } from './log-rows';

/** The height of a row in pixels, the same as `--log-row` in the style sheet. */
const ROW_HEIGHT = 19;
const USUAL_COLUMNS = 80;
const END_TOLERANCE = 2 * ROW_HEIGHT;

/** Measures how many characters fit into a row of the log. */
function useColumns() {
  const scroller = useRef<HTMLDivElement>(null);
  const tenCharacters = useRef<HTMLSpanElement>(null);
  const [columns, setColumns] = useState(USUAL_COLUMNS);
  useLayoutEffect(() => {
    const element = scroller.current;
    const measured = tenCharacters.current;
    if (!element || !measured) return;
    return observeSize([element], () => {
      const characterWidth = measured.getBoundingClientRect().width / 10;
      const availableWidth = measured.parentElement?.clientWidth ?? 0;
      if (characterWidth > 0 && availableWidth > 0)
        setColumns(Math.max(20, Math.floor(availableWidth / characterWidth)));
    });
  }, []);
  return { scroller, tenCharacters, columns };
}

/** Shows the output of a background task. While the end is visible, it scrolls along with new output. */
export function BackgroundTaskLog({ task }: { task: BackgroundTaskEntry }) {
  const { scroller, tenCharacters, columns } = useColumns();
  const log = getTaskLog(task);
  const rows = useMemo(() => splitLogIntoRows(log, columns), [log, columns]);
  const { drawn, onScroll } = useVirtualizedRows({
    count: rows.length,
    rowHeight: ROW_HEIGHT,
    rowsToRender: 150,
    rowsAbove: 20,
  });
  const watchEnd = useKeepScrolledToEnd(scroller, rows, END_TOLERANCE);

  const [firstRow = 0] = drawn;
  const isEmpty = log.trim() === '';
  return (
    <div className="activity-log-frame">
      <div
        ref={scroller}
        className="activity-log"
        onScroll={(event) => {
          watchEnd(event);
          onScroll(event);
        }}
      >
        {isEmpty && <p>{isRunningTask(task) ? 'Waiting for output…' : 'No output captured.'}</p>}
        <pre style={{ height: isEmpty ? 0 : rows.length * ROW_HEIGHT }}>
          <span ref={tenCharacters} className="activity-log__measure" aria-hidden="true">
            0000000000
          </span>
          {/* A single text node: with an element for each row, the browser couldn't lay out fast output in time. */}
          {!isEmpty && (
            <code style={{ top: firstRow * ROW_HEIGHT }}>
              {rows.slice(firstRow, firstRow + drawn.length).join('\n')}
            </code>
          )}
        </pre>
      </div>
      {/* Only the visible rows are in the document, so selecting text can't copy the whole log. */}
      {!isEmpty && (
        <CopyButton
          text={() => convertTerminalOutputToPlainText(log)}
          label="Copy log"
          copiedLabel="Copied log"
          tooltipSide="bottom"
          className="icon-button activity-log__copy"
        />
      )}
    </div>
  );
}
