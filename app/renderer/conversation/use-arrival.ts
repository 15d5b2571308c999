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

/** Returns a promise that resolves once the component was rendered with `true`, or was removed. */
export function useArrival(isReached: boolean): Promise<void> {
  const [{ promise, arrive }] = useState(expectArrival);
  const isMounted = useRef(false);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
      // React may run this cleanup and then the effect again without removing the component.
      queueMicrotask(() => {
        if (!isMounted.current) arrive();
      });
    };
  }, [arrive]);
  useEffect(() => {
    if (isReached) arrive();
  }, [isReached, arrive]);
  return promise;
}
