import { useEffect, useRef, useState } from 'react';

interface Arrival {
  promise: Promise<void>;
  arrive(): void;
}

function expectArrival(): Arrival {
  let arrive = () => {};
  const promise = new Promise<void>((resolve) => {
    arrive = resolve;
  });
  return { promise, arrive };
}

/** Resolves once the component was drawn with what had to come, or is gone and will hear of nothing. */
export function useArrival(hasArrived: boolean): Promise<void> {
  const [{ promise, arrive }] = useState(expectArrival);
  const isDrawn = useRef(false);
  useEffect(() => {
    isDrawn.current = true;
    return () => {
      isDrawn.current = false;
      // React may end an effect only to begin it again.
      queueMicrotask(() => {
        if (!isDrawn.current) arrive();
      });
    };
  }, [arrive]);
  useEffect(() => {
    if (hasArrived) arrive();
  }, [hasArrived, arrive]);
  return promise;
}
