import { useEffect, useState } from 'react';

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

/** Resolves once the component was drawn with what had to come. */
export function useArrival(hasArrived: boolean): Promise<void> {
  const [{ promise, arrive }] = useState(expectArrival);
  useEffect(() => {
    if (hasArrived) arrive();
  }, [hasArrived, arrive]);
  return promise;
}
