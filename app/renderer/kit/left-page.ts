import { createContext, useContext, useLayoutEffect, useRef } from 'react';

/** Whether the page around is left, and only in sight until the next one is drawn. */
export const LeftPage = createContext(false);

/** What belongs to the chat on screen is soon that of the next one: a page that is left keeps its own. */
export function useUntilLeft<Value>(current: Value): Value {
  const isLeft = useContext(LeftPage);
  const own = useRef(current);
  useLayoutEffect(() => {
    if (!isLeft) own.current = current;
  });
  return isLeft ? own.current : current;
}
