import type { PointerEvent as ReactPointerEvent } from 'react';

interface Following {
  onMove(event: PointerEvent): void;
  onEnd(event: PointerEvent): void;
  /** Called when the system takes the pointer away. Without it, `onEnd` is called. */
  onCancel?(event: PointerEvent): void;
}

/**
 * Sends all events of a pressed pointer to the element until its release. Returns the function that
 * stops it.
 */
export function followPointer(
  { currentTarget, pointerId }: Pick<ReactPointerEvent, 'currentTarget' | 'pointerId'>,
  { onMove, onEnd, onCancel = onEnd }: Following,
) {
  const listening = new AbortController();
  const stop = () => listening.abort();
  const listen = (type: string, listener: (event: PointerEvent) => void) =>
    currentTarget.addEventListener(
      type,
      (event) => {
        if ((event as PointerEvent).pointerId === pointerId) listener(event as PointerEvent);
      },
      { signal: listening.signal },
    );
  const finish = (how: (event: PointerEvent) => void) => (event: PointerEvent) => {
    stop();
    how(event);
  };
  currentTarget.setPointerCapture(pointerId);
  listen('pointermove', onMove);
  listen('pointerup', finish(onEnd));
  listen('pointercancel', finish(onCancel));
  listen('lostpointercapture', finish(onCancel));
  return stop;
}
