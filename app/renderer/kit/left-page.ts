import { createContext, useContext, useLayoutEffect, useRef } from 'react';

/** Whether the user has left the surrounding page, which stays visible until the next one has rendered. */
export const LeftPage = createContext(false);

/**
 * Returns the current value. After the user has left the page, keeps returning the last value from before, because
 * shared state may already belong to the next page while this one is still visible.
 */
export function useValueFrozenOnPageLeave<Value>(current: Value): Value {
  const isLeft = useContext(LeftPage);
  const lastValue = useRef(current);
  useLayoutEffect(() => {
    if (!isLeft) lastValue.current = current;
  });
  return isLeft ? lastValue.current : current;
}
