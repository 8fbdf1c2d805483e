import { useEffect, useState } from 'react';

/**
 * Returns the value, and for a moment after it has become undefined the last one, so that it can fade
 * out.
 */
export function useLingering<Value>(value: Value | undefined, ms = 150) {
  const [last, setLast] = useState(value);
  if (value !== undefined && value !== last) setLast(value);
  useEffect(() => {
    if (value !== undefined) return;
    const timer = setTimeout(() => setLast(undefined), ms);
    return () => clearTimeout(timer);
  }, [value, ms]);
  return { shown: value ?? last, isLeaving: value === undefined };
}
