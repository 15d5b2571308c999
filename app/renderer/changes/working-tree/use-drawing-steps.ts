import { useLayoutEffect, useState } from 'react';

/** The visible rows, and how much of them has been rendered. */
export interface DrawnWindow {
  first: number;
  end: number;
  /** At 0, only the visible lines are rendered, as plain text. Each further step is rendered in a frame of its own. */
  step: number;
}

const isNear = (a: DrawnWindow, first: number, end: number): boolean =>
  first < a.end && end > a.first && Math.abs(first - a.first) * 2 <= end - first;

/**
 * Splits the rendering into steps after a jump to another position. The visible lines appear immediately, and the rest
 * follows in later frames while the user isn't scrolling. After scrolling slowly, everything is rendered immediately.
 */
export function useDrawingSteps(first: number, end: number, stepCount: number): DrawnWindow {
  const [drawn, setDrawn] = useState<DrawnWindow>({ first, end, step: 0 });
  let current = drawn;
  if (drawn.first !== first || drawn.end !== end) {
    const step = isNear(drawn, first, end) ? drawn.step : 0;
    current = { first, end, step };
    setDrawn(current);
  }
  useLayoutEffect(() => {
    if (current.step >= stepCount) return;
    const renderNextStep = () =>
      setDrawn((last) => (last === current ? { ...last, step: last.step + 1 } : last));
    // The first frame is the one in which the lines have become visible.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(renderNextStep);
    });
    return () => cancelAnimationFrame(frame);
  }, [current, stepCount]);
  return current;
}
