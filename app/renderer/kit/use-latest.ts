import { useCallback, useLayoutEffect, useRef } from 'react';

/** What a component was last drawn with, for work that takes longer than the drawing. */
export function useLatest<Value>(value: Value): () => Value {
  const holder = useRef(value);
  useLayoutEffect(() => {
    holder.current = value;
  });
  return useCallback(() => holder.current, []);
}
