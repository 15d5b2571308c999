import { useLayoutEffect, useState } from 'react';

/** The rows in sight, and how much of them has been drawn. */
export interface DrawnWindow {
  first: number;
  end: number;
  /** At 0 only the plain lines in sight; each further step costs a frame of its own. */
  step: number;
}

const isNear = (a: DrawnWindow, first: number, end: number): boolean =>
  first < a.end && end > a.first && Math.abs(first - a.first) * 2 <= end - first;

/**
 * After a leap the lines in sight are there at once, and what makes them complete follows in the
 * frames that nobody scrolls in. Who scrolls slowly finds everything complete.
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
    const goOn = () =>
      setDrawn((last) => (last === current ? { ...last, step: last.step + 1 } : last));
    // The first one still belongs to the frame in which the lines have come into sight.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(goOn);
    });
    return () => cancelAnimationFrame(frame);
  }, [current, stepCount]);
  return current;
}
