import { type RefObject, useCallback, useLayoutEffect, useState } from 'react';

/**
 * The empty space above and below the text, in pixels. The browser scrolls to the cursor's line, but not to
 * the space beyond it, so that much may be hidden without hiding any text.
 */
const SPACE = 9;

/** Whether a text field has text above or below its visible part. */
export function useOverflow(field: RefObject<HTMLElement | null>, text: string, isTall: boolean) {
  const [{ top, bottom }, setHidden] = useState({ top: false, bottom: false });
  const measure = useCallback(() => {
    const { scrollTop = 0, scrollHeight = 0, clientHeight = 0 } = field.current ?? {};
    const hiddenBelow = scrollHeight - clientHeight - scrollTop;
    const next = { top: scrollTop > SPACE, bottom: hiddenBelow > SPACE };
    setHidden((known) => (known.top === next.top && known.bottom === next.bottom ? known : next));
  }, [field]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: both change what there is to measure
  useLayoutEffect(() => {
    const { scrollTop = 0, scrollHeight = 0, clientHeight = 0 } = field.current ?? {};
    if (field.current && scrollHeight - clientHeight - scrollTop <= SPACE) {
      field.current.scrollTop = scrollHeight;
    }
    measure();
  }, [field, measure, text, isTall]);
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
