/*
 * Compares a field's scroll position with its heights to tell which edges hide text, again when
 * the text, the tall state or the observed size changes, and whenever the caller runs measure,
 * since nothing here listens for scrolling.
 */
import { type RefObject, useCallback, useLayoutEffect, useState } from 'react';

/** Whether a text field has text above or below its visible part. */
export function useOverflow(field: RefObject<HTMLElement | null>, text: string, isTall: boolean) {
  const [{ top, bottom }, setHidden] = useState({ top: false, bottom: false });
  const measure = useCallback(() => {
    const { scrollTop = 0, scrollHeight = 0, clientHeight = 0 } = field.current ?? {};
    const hiddenBelow = scrollHeight - clientHeight - scrollTop;
    const next = { top: scrollTop > 1, bottom: hiddenBelow > 1 };
    // Returning the known object lets React skip a render when neither edge has changed.
    setHidden((known) => (known.top === next.top && known.bottom === next.bottom ? known : next));
  }, [field]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: both change what there is to measure
  useLayoutEffect(measure, [measure, text, isTall]);
  useLayoutEffect(() => {
    if (!field.current) return;
    const observer = new ResizeObserver(measure);
    observer.observe(field.current);
    return () => observer.disconnect();
  }, [field, measure]);

  return {
    isOverflowing: top || bottom,
    measure,
    edges: {
      'data-overflow-top': top || undefined,
      'data-overflow-bottom': bottom || undefined,
    },
  };
}
