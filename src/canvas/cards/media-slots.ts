import { useCallback, useEffect } from 'react';
import { create } from 'zustand';

/** Each open clip or sound holds a decoder. */
const MOST_OPEN = 4;

/** The media that are open, last asked for first. */
const useOpenMedia = create<{ keys: readonly string[] }>(() => ({ keys: [] }));

const openMedia = (key: string) =>
  useOpenMedia.setState(({ keys }) =>
    keys[0] === key
      ? { keys }
      : { keys: [key, ...keys.filter((other) => other !== key)].slice(0, MOST_OPEN) },
  );

const closeMedia = (key: string) =>
  useOpenMedia.setState(({ keys }) =>
    keys.includes(key) ? { keys: keys.filter((other) => other !== key) } : { keys },
  );

/**
 * Whether a clip or a sound may be loaded: only a few are at once, those that somebody looked at last.
 * All others show a picture of themselves.
 */
export function useMediaSlot(key: string, isLookedAt: boolean) {
  useEffect(() => {
    if (isLookedAt) openMedia(key);
  }, [key, isLookedAt]);
  useEffect(() => () => closeMedia(key), [key]);
  const isOpen = useOpenMedia(({ keys }) => keys.includes(key));
  return { isOpen, open: useCallback(() => openMedia(key), [key]) };
}
