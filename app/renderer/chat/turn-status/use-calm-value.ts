import { useEffect, useRef, useState } from 'react';

interface Pace {
  /** The shortest time between two changes. */
  everyMs: number;
  /** The time that the previous value takes to fade out. */
  fadeMs?: number;
}

/** Limits how often a displayed value changes, so that the user can read it. Values in between are skipped. */
export function useCalmValue<Value>(value: Value, { everyMs, fadeMs = 0 }: Pace) {
  const [shown, setShown] = useState(value);
  const [isFading, setIsFading] = useState(false);
  const newest = useRef(value);
  const changedAt = useRef(Number.NEGATIVE_INFINITY);
  newest.current = value;

  const isBehind = !Object.is(value, shown);
  // biome-ignore lint/correctness/useExhaustiveDependencies: after each change the next one waits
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
