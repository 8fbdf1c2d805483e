import { useEffect, useReducer, useRef } from 'react';

/**
 * The part of a long list to render now. New items are added over several frames; removed ones disappear
 * at once.
 */
export function useAppearing(keys: readonly string[], mostAFrame: number) {
  const shown = useRef<ReadonlySet<string>>(new Set());
  const [, goOn] = useReducer((steps: number) => steps + 1, 0);
  let room = mostAFrame;
  const appeared = keys.filter((key) => shown.current.has(key) || room-- > 0);
  useEffect(() => {
    shown.current = new Set(appeared);
    if (appeared.length === keys.length) return;
    const frame = requestAnimationFrame(goOn);
    return () => cancelAnimationFrame(frame);
  });
  return appeared;
}
