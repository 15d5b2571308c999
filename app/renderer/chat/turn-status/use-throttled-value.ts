import { useEffect, useRef, useState } from 'react';

interface Pace {
  /** The minimum time between two changes of the displayed value. */
  everyMs: number;
  /** How long the old value fades out before the new one appears. */
  fadeMs?: number;
}

/**
 * Returns the value, but changes it at most once per `everyMs`, so that the user has time to read it. Values in between
 * are skipped.
 */
export function useThrottledValue<Value>(value: Value, { everyMs, fadeMs = 0 }: Pace) {
  const [shown, setShown] = useState(value);
  const [isFading, setIsFading] = useState(false);
  const latestValue = useRef(value);
  const changedAt = useRef(Number.NEGATIVE_INFINITY);
  latestValue.current = value;
  const isOutdated = !Object.is(value, shown);
  // biome-ignore lint/correctness/useExhaustiveDependencies: must start a new pause whenever `shown` changes
  useEffect(() => {
    if (!isOutdated) return;
    const showLatest = () => {
      changedAt.current = performance.now();
      setShown(latestValue.current);
      setIsFading(false);
    };
    const fadeOut = () => {
      setIsFading(fadeMs > 0);
      timer = setTimeout(showLatest, fadeMs);
    };
    const pauseMs = Math.max(0, changedAt.current + everyMs - performance.now());
    let timer = setTimeout(fadeOut, pauseMs);
    return () => {
      clearTimeout(timer);
      setIsFading(false);
    };
  }, [isOutdated, shown, everyMs, fadeMs]);
  return { shown, isFading };
}
