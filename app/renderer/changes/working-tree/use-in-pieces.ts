import { useEffect, useMemo, useState } from 'react';
import { type PausableWork, runWithPauses } from '../../../../base/common/pausable-work';

interface Found<Result> {
  /** Until long work is done, what the last such work came to. */
  result: Result | undefined;
  isCurrent: boolean;
}

/** What the work comes to: at once if its first piece is all there is, else later. */
export function useInPieces<Result>(begin: () => PausableWork<Result>): Found<Result> {
  const first = useMemo(() => begin().next(), [begin]);
  const [late, setLate] = useState<{ begin: typeof begin; result: Result }>();
  const isDone = first.done || late?.begin === begin;
  useEffect(() => {
    if (isDone) return;
    const leaving = new AbortController();
    const { signal } = leaving;
    runWithPauses(begin(), signal).then(
      (result) => {
        if (!signal.aborted) setLate({ begin, result });
      },
      (error) => {
        if (!signal.aborted) throw error;
      },
    );
    return () => leaving.abort();
  }, [begin, isDone]);
  if (first.done) return { result: first.value, isCurrent: true };
  return { result: late?.result, isCurrent: late?.begin === begin };
}
