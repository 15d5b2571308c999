import { useLayoutEffect, useState } from 'react';

export interface RowRenderingProgress {
  first: number;
  end: number;
  /**
   * The current step. Step 0 renders only the visible lines, without colors, and each further step adds more in the
   * next frame.
   */
  step: number;
}

const isNear = (a: RowRenderingProgress, first: number, end: number): boolean =>
  first < a.end && end > a.first && Math.abs(first - a.first) * 2 <= end - first;

/**
 * After a jump to another position, renders the rows in several steps, so that the visible lines appear without delay.
 */
export function useProgressiveRowRendering(
  firstVisibleRow: number,
  endOfVisibleRows: number,
  lastRenderingStep: number,
): RowRenderingProgress {
  const [lastRows, setLastRows] = useState<RowRenderingProgress>({
    first: firstVisibleRow,
    end: endOfVisibleRows,
    step: 0,
  });
  let rows = lastRows;
  if (lastRows.first !== firstVisibleRow || lastRows.end !== endOfVisibleRows) {
    // The rows are rendered in several steps, beginning with the visible lines. After a short scroll, stays at the
    // current step. After a jump to another position, starts again at the first step.
    const step = isNear(lastRows, firstVisibleRow, endOfVisibleRows) ? lastRows.step : 0;
    rows = { first: firstVisibleRow, end: endOfVisibleRows, step };
    setLastRows(rows);
  }
  useLayoutEffect(() => {
    if (rows.step >= lastRenderingStep) return;
    const renderNextStep = () =>
      setLastRows((latest) => (latest === rows ? { ...rows, step: rows.step + 1 } : latest));
    // Waits for two frames, so that the browser shows the current step before the next one is rendered.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(renderNextStep);
    });
    return () => cancelAnimationFrame(frame);
  }, [rows, lastRenderingStep]);
  return rows;
}
