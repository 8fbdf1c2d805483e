import { type PointerEvent, useEffect, useState } from 'react';
import { clamp } from '../../../shared/clamp.ts';

/** How long the pointer has to rest before the tooltip appears. */
const HOVER_DELAY_MS = 100;

/** The pointer's place on the bar, in the bar's own pixels, whatever its scale on the screen is. */
export interface BarPlace {
  x: number;
  width: number;
}

interface SliderPointerOptions {
  disabled: boolean;
  /** Called on the press and on each move until the release. */
  onDrag(place: BarPlace, isPress: boolean): void;
}

/** Handles presses, drags and hovering on a slider's bar. */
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
    /** After a press the slider is animated, but while it is dragged it follows the pointer at once. */
    drag,
    /** The last place of the hovering pointer. `isHovered` tells whether it is still there. */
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

/**
 * The stretch between the current value and the one that a press would set. At the first and last value
 * it reaches the end of the bar.
 */
export function previewOf(fraction: number, anchor: number, at: number, width: number) {
  const target = fraction === 0 ? 0 : fraction === 1 ? width : at;
  return { left: Math.min(anchor, target), width: Math.abs(target - anchor) };
}
