import { useEffect, useMemo, useState } from 'react';
import { type PausableWork, runWithPauses } from '../../../../base/common/pausable-work';

interface WorkResult<Result> {
  /** The result of the previous work until the current work is done. */
  result: Result | undefined;
  isCurrent: boolean;
}

/** Returns the result of pausable work: immediately if it ends without a pause, and later otherwise. */
export function useInPieces<Result>(begin: () => PausableWork<Result>): WorkResult<Result> {
  const first = useMemo(() => begin().next(), [begin]);
  const [late, setLate] = useState<{ begin: typeof begin; result: Result }>();
  const isDone = first.done || late?.begin === begin;
  useEffect(() => {
    if (isDone) return;
    const canceling = new AbortController();
    const { signal } = canceling;
    runWithPauses(begin(), signal).then(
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
