import { useCallback, useLayoutEffect, useRef } from 'react';

/** Returns a function that reads the latest value, for callbacks and other work that outlasts a render. */
export function useLatest<Value>(value: Value): () => Value {
  const holder = useRef(value);
  useLayoutEffect(() => {
    holder.current = value;
  });
  return useCallback(() => holder.current, []);
}
