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

/** Returns a promise that resolves as soon as `condition` is true or the component is unmounted. */
export function usePromiseResolvedWhenTrue(condition: boolean): Promise<void> {
  const [{ promise, arrive }] = useState(expectArrival);
  const isMounted = useRef(false);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
      // Checks after a moment whether the component was really unmounted. In Strict Mode, React also runs this cleanup,
      // and then the effect again, without unmounting it.
      queueMicrotask(() => {
        if (!isMounted.current) arrive();
      });
    };
  }, [arrive]);
  useEffect(() => {
    if (condition) arrive();
  }, [condition, arrive]);
  return promise;
}
