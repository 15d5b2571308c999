import { useLayoutEffect, useState } from 'react';

/** The visible rows, and the current step of rendering them. */
export interface RenderedRows {
  first: number;
  end: number;
  /**
   * The current step. Step 0 renders only the visible lines, without colors, and each further step adds more in the
   * next frame.
   */
  step: number;
}

const isNear = (a: RenderedRows, first: number, end: number): boolean =>
  first < a.end && end > a.first && Math.abs(first - a.first) * 2 <= end - first;

/** Renders rows in several steps after a jump to another position, so that the visible lines appear at once. */
export function useGradualRendering(
  firstRow: number,
  endRow: number,
  stepCount: number,
): RenderedRows {
  const [lastRows, setLastRows] = useState<RenderedRows>({ first: firstRow, end: endRow, step: 0 });
  let rows = lastRows;
  if (lastRows.first !== firstRow || lastRows.end !== endRow) {
    const step = isNear(lastRows, firstRow, endRow) ? lastRows.step : 0;
    rows = { first: firstRow, end: endRow, step };
    setLastRows(rows);
  }
  useLayoutEffect(() => {
    if (rows.step >= stepCount) return;
    const renderNextStep = () =>
      setLastRows((latest) => (latest === rows ? { ...rows, step: rows.step + 1 } : latest));
    // Waits for two frames, so that the browser shows the current step before the next one is rendered.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(renderNextStep);
    });
    return () => cancelAnimationFrame(frame);
  }, [rows, stepCount]);
  return rows;
}
