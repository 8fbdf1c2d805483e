import { type PointerEvent, useEffect, useState } from 'react';
import { clamp } from '../../../shared/clamp.ts';

/** A tooltip comes only where the pointer rests. */
const HOVER_DELAY_MS = 100;

/** How far it is along a bar, as the bar was laid out: it may be drawn larger or smaller. */
export interface BarPlace {
  x: number;
  width: number;
}

interface SliderPointerOptions {
  disabled: boolean;
  /** A press, and then every move until the hand lets go. */
  onDrag(place: BarPlace, isPress: boolean): void;
}

/** What a pointer does on the bar of a slider, which takes the handlers. */
export function useSliderPointer({ disabled, onDrag }: SliderPointerOptions) {
  const [drag, setDrag] = useState<'pressed' | 'moving'>();
  const [isHovered, setHovered] = useState(false);
  const [isResting, setResting] = useState(false);
  const [place, setPlace] = useState<BarPlace>({ x: 0, width: 1 });
  useEffect(() => {
    if (!isHovered) return;
    const timer = setTimeout(() => setResting(true), HOVER_DELAY_MS);
    return () => {
      clearTimeout(timer);
      setResting(false);
    };
  }, [isHovered]);

  function placeOf({ clientX, currentTarget }: PointerEvent<HTMLElement>): BarPlace | undefined {
    const width = currentTarget.offsetWidth;
    if (width === 0 || disabled) return undefined;
    const { left, width: drawn } = currentTarget.getBoundingClientRect();
    return { width, x: clamp(((clientX - left) / drawn) * width, 0, width) };
  }
  const end = () => {
    setDrag(undefined);
    setHovered(false);
  };

  return {
    /** What is drawn glides to where it was pressed, and then stays under the hand. */
    drag,
    /** Where the pointer was last without a drag; `isHovered` says whether it is still there. */
    place,
    isHovered: isHovered && !drag,
    isResting: isResting && !drag,
    handlers: {
      onPointerDown(event: PointerEvent<HTMLElement>) {
        const pressed = event.button === 0 ? placeOf(event) : undefined;
        if (!pressed) return;
        event.preventDefault();
        event.stopPropagation();
        event.currentTarget.setPointerCapture(event.pointerId);
        setDrag('pressed');
        onDrag(pressed, true);
      },
      onPointerMove(event: PointerEvent<HTMLElement>) {
        const reached = placeOf(event);
        if (!reached) return;
        if (drag) {
          setDrag('moving');
          onDrag(reached, false);
        } else if (event.pointerType === 'mouse') {
          setPlace(reached);
          setHovered(true);
        }
      },
      onPointerUp: end,
      onPointerCancel: end,
      onPointerLeave: () => setHovered(false),
    },
  };
}

/** The part of a bar between what is set and what a press would set; at its ends, all of the rest. */
export function previewOf(fraction: number, anchor: number, at: number, width: number) {
  const target = fraction === 0 ? 0 : fraction === 1 ? width : at;
  return { left: Math.min(anchor, target), width: Math.abs(target - anchor) };
}
