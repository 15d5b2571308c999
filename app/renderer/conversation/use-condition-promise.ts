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

/** Returns a promise that resolves once `isFulfilled` was true, or the component was removed. */
export function useConditionPromise(isFulfilled: boolean): Promise<void> {
  const [{ promise, arrive }] = useState(expectArrival);
  const isMounted = useRef(false);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
      // Waits a moment, because React may run this cleanup without removing the component, and then run the effect
      // again.
      queueMicrotask(() => {
        if (!isMounted.current) arrive();
      });
    };
  }, [arrive]);
  useEffect(() => {
    if (isFulfilled) arrive();
  }, [isFulfilled, arrive]);
  return promise;
}
