import { useLayoutEffect, useRef, useState } from 'react';
import { useIsAtWork } from '../../document/store.ts';
import { useShownSlot } from '../../document/use-shown-picture.ts';
import { LoaderLight } from './LoaderLight.tsx';

/** How long the light takes to fade, as its styles say. */
const FADE_MS = 300;

/** How long the light waits for a result that doesn't appear. */
const LONGEST_WAIT_MS = 3000;

/**
 * Keeps the loader's light over a card until its new result is drawn, and then lets it fade. Without it,
 * the old result or an empty card would be seen for a moment.
 */
export function ArrivingResult({ id }: { id: string }) {
  const isAtWork = useIsAtWork(id);
  const slot = useShownSlot(id);
  const url = slot?.url;
  const isVariation = slot?.sourceKind === 'image-variation';
  const isMaking = isVariation ? slot.status === 'generating' : isAtWork;
  /** What the card showed while the new result was being made. */
  const [before, setBefore] = useState<{ url: string | undefined }>();
  if (isMaking && (!before || before.url !== url)) setBefore({ url });
  // It has ended without a new result. Whatever the card shows later was there before.
  if (!isMaking && before && before.url === url) setBefore(undefined);
  if (isMaking || !before || !url || url === before.url) return null;
  return <Cover key={url} onGone={() => setBefore(undefined)} />;
}

function Cover({ onGone }: { onGone(): void }) {
  const light = useRef<HTMLDivElement>(null);
  const [isLeaving, setLeaving] = useState(false);
  const end = useRef(onGone);
  // A layout effect, since a picture from the cache loads right after it is inserted.
  useLayoutEffect(() => {
    const card = light.current?.parentElement;
    const cover = new AbortController();
    const { signal } = cover;
    const leave = () => {
      if (signal.aborted) return;
      setLeaving(true);
      clearTimeout(timer);
      timer = setTimeout(end.current, FADE_MS);
    };
    // Some results are lost, and some clips are opened only when somebody points at them.
    let timer = setTimeout(leave, LONGEST_WAIT_MS);
    const watch = async ({ target }: Event) => {
      if (target instanceof HTMLImageElement) {
        // An open clip lies over its still picture.
        if (card?.querySelector('video')) return;
        await target.decode().catch(() => {});
      }
      leave();
    };
    for (const name of ['load', 'loadeddata', 'error']) {
      // These events don't bubble, but they can be caught on their way down.
      card?.addEventListener(name, watch, { capture: true, signal });
    }
    return () => {
      clearTimeout(timer);
      cover.abort();
    };
  }, []);
  return <LoaderLight ref={light} isLeaving={isLeaving} inert />;
}
