import { createContext, useContext, useLayoutEffect, useRef } from 'react';

/** Whether the user has left the surrounding page. The page stays visible until the next one is rendered. */
export const LeftPage = createContext(false);

/**
 * Returns the current value until the user leaves the page. After that, keeps returning the last value, because the
 * page stays visible for a moment, and shared state may already belong to the next page.
 */
export function useValueFrozenOnPageLeave<Value>(current: Value): Value {
  const isLeft = useContext(LeftPage);
  const lastValue = useRef(current);
  useLayoutEffect(() => {
    if (!isLeft) lastValue.current = current;
  });
  return isLeft ? lastValue.current : current;
}
