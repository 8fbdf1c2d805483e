import { useCallback, useState } from 'react';

const CHANGE = 'contentvisibilityautostatechange';

/**
 * Whether a part of a long list is in view or close to it, so that all others need only keep their
 * place. Its style says `content-visibility: auto`, and how high it is while it is empty.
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
