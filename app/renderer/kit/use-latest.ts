import { useCallback, useLayoutEffect, useRef } from 'react';

/** Returns a function that always reads the latest value, even from callbacks created in an earlier render. */
export function useLatest<Value>(value: Value): () => Value {
  const holder = useRef(value);
  useLayoutEffect(() => {
    holder.current = value;
  });
  return useCallback(() => holder.current, []);
}
