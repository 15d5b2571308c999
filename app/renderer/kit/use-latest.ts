import { useCallback, useLayoutEffect, useRef } from 'react';

/** Returns a function that always reads the latest value. Useful for callbacks that are called after another render. */
export function useLatest<Value>(value: Value): () => Value {
  const holder = useRef(value);
  useLayoutEffect(() => {
    holder.current = value;
  });
  return useCallback(() => holder.current, []);
}
