import { useEffect, useMemo, useState } from 'react';
import {
  type PausableWork,
  runWithoutBlockingEventLoop,
} from '../../../../base/common/pausable-work';

interface ComputationResult<Result> {
  /** The result. While new work is running, this is still the previous result. */
  result: Result | undefined;
  isCurrent: boolean;
}

/**
 * Runs work that can pause to keep the page responsive, and returns its result. Short work finishes within the same
 * render.
 */
export function useNonBlockingComputation<Result>(
  startComputation: () => PausableWork<Result>,
): ComputationResult<Result> {
  const firstStep = useMemo(() => startComputation().next(), [startComputation]);
  const [finishedWork, setFinishedWork] = useState<{
    startComputation: typeof startComputation;
    result: Result;
  }>();
  const isFinished = finishedWork?.startComputation === startComputation;
  const needsPauses = !firstStep.done && !isFinished;
  useEffect(() => {
    if (!needsPauses) return;
    const canceling = new AbortController();
    const { signal } = canceling;
    // Starts a new computation each time, because React may run this effect more than once, and a generator can only
    // run once.
    runWithoutBlockingEventLoop(startComputation(), signal).then(
      (result) => {
        if (!signal.aborted) setFinishedWork({ startComputation, result });
      },
      (error) => {
        if (!signal.aborted) throw error;
      },
    );
    return () => canceling.abort();
  }, [startComputation, needsPauses]);
  if (firstStep.done) return { result: firstStep.value, isCurrent: true };
  return { result: finishedWork?.result, isCurrent: isFinished };
}
