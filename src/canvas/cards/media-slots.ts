import { useCallback, useEffect } from 'react';
import { createWindowStore } from '../../backend/kept-for-account.ts';

/** How many clips and sounds may be loaded at once: each holds a decoder. */
const MOST_OPEN = 4;

/** The keys of the loaded clips and sounds, the last requested first. */
const useOpenMedia = createWindowStore<{ keys: readonly string[] }>(() => ({ keys: [] }));
const lookedAt = new Set<string>();

function openMedia(key: string) {
  const { keys } = useOpenMedia.getState();
  if (keys[0] === key) return;
  const open = [key, ...keys.filter((other) => other !== key)];
  if (open.length > MOST_OPEN) {
    const oldest = open.findLastIndex((other) => !lookedAt.has(other));
    open.splice(oldest > 0 ? oldest : MOST_OPEN, 1);
  }
  useOpenMedia.setState({ keys: open });
}

function closeMedia(key: string) {
  const { keys } = useOpenMedia.getState();
  if (keys.includes(key)) useOpenMedia.setState({ keys: keys.filter((other) => other !== key) });
}

/**
 * Whether a clip or a sound may be loaded. Only the few that were looked at last are; the others show a
 * still picture.
 */
export function useMediaSlot(key: string, isLookedAt: boolean) {
  useEffect(() => {
    if (!isLookedAt) return;
    lookedAt.add(key);
    openMedia(key);
    return () => {
      lookedAt.delete(key);
    };
  }, [key, isLookedAt]);
  useEffect(() => () => closeMedia(key), [key]);
  const isOpen = useOpenMedia(({ keys }) => keys.includes(key));
  return { isOpen, open: useCallback(() => openMedia(key), [key]) };
}
