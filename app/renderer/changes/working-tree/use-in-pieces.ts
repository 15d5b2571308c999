import { useEffect, useMemo, useState } from 'react';
import { type PausableWork, runWithoutBlocking } from '../../../../base/common/pausable-work';

interface WorkResult<Result> {
  /** The result. While new work is running, this is still the previous result. */
  result: Result | undefined;
  isCurrent: boolean;
}

/**
 * Runs pausable work and returns its result. If the work needs no pause, the result is available in the same rendering.
 */
export function useInPieces<Result>(begin: () => PausableWork<Result>): WorkResult<Result> {
  const first = useMemo(() => begin().next(), [begin]);
  const [late, setLate] = useState<{ begin: typeof begin; result: Result }>();
  const isDone = first.done || late?.begin === begin;
  useEffect(() => {
    if (isDone) return;
    const canceling = new AbortController();
    const { signal } = canceling;
    runWithoutBlocking(begin(), signal).then(
      (result) => {
        if (!signal.aborted) setLate({ begin, result });
      },
      (error) => {
        if (!signal.aborted) throw error;
      },
    );
    return () => canceling.abort();
  }, [begin, isDone]);
  if (first.done) return { result: first.value, isCurrent: true };
  return { result: late?.result, isCurrent: late?.begin === begin };
}
