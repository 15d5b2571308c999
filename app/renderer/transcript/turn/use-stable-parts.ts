import { replaceEqualDeep } from '@tanstack/react-query';
import { useMemo, useRef } from 'react';

/**
 * Keeps the identity of all parts of a value that are equal to those of the previous value. Each update replaces the
 * whole value, but only changed parts should be rendered again.
 */
export function useStableReferences<Value>(value: Value): Value {
  const previousValue = useRef(value);
  return useMemo(() => {
    previousValue.current = replaceEqualDeep(previousValue.current, value);
    return previousValue.current;
  }, [value]);
}
