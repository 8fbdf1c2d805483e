import { type PointerEvent, useEffect, useRef } from 'react';
import { createWindowStore } from '../../backend/kept-for-account.ts';
import { findHeard } from '../activity/one-sound.ts';

/** How long the pointer has to rest on a clip or sound before it plays. */
export const MEDIA_HOVER_DELAY_MS = 500;
/** The hidden pointer shows again once it has moved this many pixels from where playback began. */
const WAKE_DISTANCE = 20;

interface Point {
  x: number;
  y: number;
}

interface Hover extends Point {
  /** The id of the node under the pointer. */
  owner: string;
}

interface MediaHovers {
  /** The pointer's place while the ring fills, before playback. */
  waiting?: Hover;
  /** The pointer's place when playback began. */
  started?: Hover;
}

export const useMediaHovers = createWindowStore<MediaHovers>(() => ({}));

const pointOf = ({ clientX: x, clientY: y }: PointerEvent): Point => ({ x, y });

interface HoverPlayback {
  isMuted: boolean;
  canStart(): boolean;
  start(): void;
  stop(): void;
}

/**
 * Plays a clip or a sound while the pointer rests on it. What was heard before goes on once the pointer leaves,
 * unless a press has chosen this one.
 */
export function useMediaHover(owner: string, playback: HoverPlayback) {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const interrupted = useRef<HTMLMediaElement>(undefined);
  /** Whether nobody has moved the pointer here yet. The view, or a new card, may have come under it. */
  const isUntouched = useRef(true);
  const isWaiting = useMediaHovers(
    ({ waiting, started }) => waiting?.owner === owner || started?.owner === owner,
  );
  useEffect(
    () => () => {
      clearTimeout(timer.current);
      forget(owner);
    },
    [owner],
  );

  function wait(event: PointerEvent) {
    if (event.pointerType === 'touch' || event.buttons > 0 || !playback.canStart()) return;
    useMediaHovers.setState({ waiting: { owner, ...pointOf(event) }, started: undefined });
    timer.current = setTimeout(() => {
      useMediaHovers.setState(({ waiting }) => ({ started: waiting, waiting: undefined }));
      interrupted.current = playback.isMuted ? undefined : findHeard();
      playback.start();
    }, MEDIA_HOVER_DELAY_MS);
  }

  const handlers = {
    onPointerMove(event: PointerEvent) {
      if (isUntouched.current) wait(event);
      isUntouched.current = false;
      const { waiting, started } = useMediaHovers.getState();
      const point = pointOf(event);
      if (waiting?.owner === owner) useMediaHovers.setState({ waiting: { owner, ...point } });
      const isAway =
        started?.owner === owner &&
        Math.hypot(point.x - started.x, point.y - started.y) >= WAKE_DISTANCE;
      if (isAway) useMediaHovers.setState({ started: undefined });
    },
    onPointerDown() {
      isUntouched.current = false;
      clearTimeout(timer.current);
      forget(owner);
      interrupted.current = undefined;
    },
    onPointerLeave() {
      isUntouched.current = true;
      clearTimeout(timer.current);
      forget(owner);
      playback.stop();
      if (interrupted.current?.isConnected) interrupted.current.play().catch(() => {});
      interrupted.current = undefined;
    },
  };
  return { isWaiting, handlers };
}

function forget(owner: string) {
  const { waiting, started } = useMediaHovers.getState();
  if (waiting?.owner === owner) useMediaHovers.setState({ waiting: undefined });
  if (started?.owner === owner) useMediaHovers.setState({ started: undefined });
}
