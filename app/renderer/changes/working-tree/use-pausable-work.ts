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
export function usePausableWork<Result>(begin: () => PausableWork<Result>): WorkResult<Result> {
  const firstStep = useMemo(() => begin().next(), [begin]);
  const [finishedWork, setFinishedWork] = useState<{ begin: typeof begin; result: Result }>();
  const isFinished = finishedWork?.begin === begin;
  const needsPauses = !firstStep.done && !isFinished;
  useEffect(() => {
    if (!needsPauses) return;
    const canceling = new AbortController();
    const { signal } = canceling;
    // Starts the work again from its beginning, this time with pauses.
    runWithoutBlocking(begin(), signal).then(
      (result) => {
        if (!signal.aborted) setFinishedWork({ begin, result });
      },
      (error) => {
        if (!signal.aborted) throw error;
      },
    );
    return () => canceling.abort();
  }, [begin, needsPauses]);
  if (firstStep.done) return { result: firstStep.value, isCurrent: true };
  return { result: finishedWork?.result, isCurrent: isFinished };
}
