import { type MouseEvent, type PointerEvent, type RefObject, useRef } from 'react';
import { togglePlay } from '../../ui/toggle-play.ts';
import { CLICK_DISTANCE } from '../surface/follow-pointer.ts';

/**
 * Decides whether a press on a clip's card starts or stops the clip. Most presses are for the card: they select
 * it, or drag it. The play mark lets them through, so its place is measured.
 */
export function useClipPress(video: RefObject<HTMLVideoElement | null>, isAlone: boolean) {
  const playMark = useRef<HTMLSpanElement>(null);
  const pressed = useRef({ x: 0, y: 0, isPlayer: false, isPlayMark: false });

  const onPointerDownCapture = ({ clientX: x, clientY: y }: PointerEvent) => {
    const mark = playMark.current?.getBoundingClientRect();
    const isPlayMark =
      mark !== undefined && x > mark.left && x < mark.right && y > mark.top && y < mark.bottom;
    pressed.current = { x, y, isPlayer: isAlone, isPlayMark };
  };

  const onClick = (event: MouseEvent) => {
    const { x, y, isPlayer, isPlayMark } = pressed.current;
    const isClick = Math.hypot(event.clientX - x, event.clientY - y) < CLICK_DISTANCE;
    // The click that selects the card must not also start or stop the clip, unless it is on the play mark.
    if (!isClick || !isPlayer) event.preventDefault();
    // The browser fills the screen with its player on a double click, which opens the media viewer here.
    if (event.detail > 1) {
      event.preventDefault();
      togglePlay(video.current);
    }
    // With Shift, the press only adds the card to the selection.
    if (isClick && isPlayMark && isAlone) video.current?.play().catch(() => {});
  };

  return { playMark, pressHandlers: { onPointerDownCapture, onClick } };
}
