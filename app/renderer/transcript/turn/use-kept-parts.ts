import { replaceEqualDeep } from '@tanstack/react-query';
import { useMemo, useRef } from 'react';

/**
 * Records that arrive whole with each change: what says the same as before keeps its identity, so that
 * only the changed parts are drawn anew.
 */
export function useKeptParts<Value>(value: Value): Value {
  const held = useRef(value);
  return useMemo(() => {
    held.current = replaceEqualDeep(held.current, value);
    return held.current;
  }, [value]);
}
