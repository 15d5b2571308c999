import { replaceEqualDeep } from '@tanstack/react-query';
import { useMemo, useRef } from 'react';

/**
 * Returns the value, but reuses all parts of the previous value that are equal. Each update replaces the whole value,
 * and only changed parts should be rendered again.
 */
export function useStableReferences<Value>(value: Value): Value {
  const previousValue = useRef(value);
  return useMemo(() => {
    previousValue.current = replaceEqualDeep(previousValue.current, value);
    return previousValue.current;
  }, [value]);
}
