import { useEffect, useRef, useState } from 'react';

interface Pace {
  /** The shortest time between two changes. */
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
  const newest = useRef(value);
  const changedAt = useRef(Number.NEGATIVE_INFINITY);
  newest.current = value;

  const isBehind = !Object.is(value, shown);
  // biome-ignore lint/correctness/useExhaustiveDependencies: must start a new pause whenever `shown` changes
  useEffect(() => {
    if (!isBehind) return;
    let timer = setTimeout(
      () => {
        setIsFading(fadeMs > 0);
        timer = setTimeout(() => {
          changedAt.current = performance.now();
          setShown(newest.current);
          setIsFading(false);
        }, fadeMs);
      },
      Math.max(0, changedAt.current + everyMs - performance.now()),
    );
    return () => {
      clearTimeout(timer);
      setIsFading(false);
    };
  }, [isBehind, shown, everyMs, fadeMs]);
  return { shown, isFading };
}
