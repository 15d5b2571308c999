import { createContext, useContext, useLayoutEffect, useRef } from 'react';

/** Whether the user has left the surrounding page. The page stays visible until the next one is rendered. */
export const LeftPage = createContext(false);

/**
 * Returns the current value. After the user has left the page, which stays visible for a moment, returns the last value
 * from before, because shared state may already belong to the next page.
 */
export function useValueFrozenOnPageLeave<Value>(current: Value): Value {
  const isLeft = useContext(LeftPage);
  const lastValue = useRef(current);
  useLayoutEffect(() => {
    if (!isLeft) lastValue.current = current;
  });
  return isLeft ? lastValue.current : current;
}
