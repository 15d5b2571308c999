import { useEffect, useMemo, useState } from 'react';
import { type PausableWork, runWithoutBlocking } from '../../../../base/common/pausable-work';

interface WorkResult<Result> {
  /** The result. While new work is running, this is still the previous result. */
  result: Result | undefined;
  isCurrent: boolean;
}

/** Runs pausable work and returns its result. Work that needs no pause is finished in the same render. */
export function usePausableWork<Result>(begin: () => PausableWork<Result>): WorkResult<Result> {
  const firstStep = useMemo(() => begin().next(), [begin]);
  const [finishedWork, setFinishedWork] = useState<{ begin: typeof begin; result: Result }>();
  const isFinished = finishedWork?.begin === begin;
  const needsPauses = !firstStep.done && !isFinished;
  useEffect(() => {
    if (!needsPauses) return;
    const canceling = new AbortController();
    const { signal } = canceling;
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
