import { useCallback, useState } from 'react';

const CHANGE = 'contentvisibilityautostatechange';

/**
 * Whether a part of a long list is visible or close to it. The other parts can be empty. The part needs
 * the style `content-visibility: auto`, and a height for the time when it is empty.
 */
export function useIsNear() {
  const [isNear, setNear] = useState(false);
  const follow = useCallback((part: HTMLElement | null) => {
    const onChange = (event: Event) =>
      setNear(!(event as ContentVisibilityAutoStateChangeEvent).skipped);
    part?.addEventListener(CHANGE, onChange);
    return () => part?.removeEventListener(CHANGE, onChange);
  }, []);
  return { follow, isNear };
}
