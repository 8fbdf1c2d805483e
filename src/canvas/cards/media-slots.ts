import { useCallback, useEffect, useState } from 'react';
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
 * Whether a clip or a sound may be loaded. Only those that play and the few that were looked at last are; the
 * others show a still picture.
 */
export function useMediaSlot(key: string, isSelected: boolean) {
  const [isPlaying, setPlaying] = useState(false);
  const isLookedAt = isSelected || isPlaying;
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
  // A player that is taken away no longer tells that it has stopped.
  useEffect(() => {
    if (!isOpen) setPlaying(false);
  }, [isOpen]);
  return { isOpen, isPlaying, setPlaying, open: useCallback(() => openMedia(key), [key]) };
}
