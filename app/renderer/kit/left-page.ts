import { createContext, useContext, useLayoutEffect, useRef } from 'react';

/** Whether the user has left the surrounding page. The page stays visible until the next one is rendered. */
export const LeftPage = createContext(false);

/**
 * Returns the current value until the user leaves the page. After that, keeps returning the last value, because the
 * page stays visible for a moment, and shared state may already belong to the next page.
 */
export function useFreezeValueWhilePageCloses<Value>(currentValue: Value): Value {
  const isLeft = useContext(LeftPage);
  const lastValue = useRef(currentValue);
  useLayoutEffect(() => {
    if (!isLeft) lastValue.current = currentValue;
  });
  return isLeft ? lastValue.current : currentValue;
}
