/*
 * Turns the place of a pointer, or the arrow keys, into a saturation and a brightness. The colour
 * itself is not stored here: it goes out through `onChange`, and the marker moves when the owner
 * passes the new colour back. The own state covers just the drag and the ring under a hovering
 * pointer.
 */
import { type KeyboardEvent, type PointerEvent, useId, useState } from 'react';
import unseen from '../unseen.module.css';
import { clampUnit } from './color-model.ts';
import styles from './color-picker.module.css';

/** A colour by hue in degrees, and saturation, brightness and alpha from 0 to 1. */
export interface PickedColor {
  h: number;
  s: number;
  v: number;
  a: number;
}

interface SaturationBrightnessAreaProps {
  color: PickedColor;
  /** The opaque colour, for the thumb. */
  fill: string;
  /**
   * Leaves out hue and alpha, so the owner has to merge the change into its colour.
   */
  onChange(change: Pick<PickedColor, 's' | 'v'>): void;
}

const ARROWS: Partial<Record<string, readonly [saturation: number, brightness: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, 1],
  ArrowDown: [0, -1],
};

/** The area for saturation, which rises to the right, and brightness, which rises to the top. */
export function SaturationBrightnessArea({ color, fill, onChange }: SaturationBrightnessAreaProps) {
  const { h, s, v } = color;
  const [isDragging, setDragging] = useState(false);
  // The pointer's distance from the top left corner in pixels. It is also updated during a drag,
  // but drawn only outside of one.
  const [hovered, setHovered] = useState<{ left: number; top: number }>();
  const valueId = useId();

  // In an area of 200 by 100 pixels, a press 50 from the left and 25 from the top gives saturation
  // 0.25 and brightness 0.75. During a drag the pointer can lie outside the area, hence the
  // clamps.
  function follow({ clientX, clientY, currentTarget }: PointerEvent, isPressed: boolean) {
    const { left, top, width, height } = currentTarget.getBoundingClientRect();
    const [x, y] = [clientX - left, clientY - top];
    setHovered({ left: x, top: y });
    if (isPressed) onChange({ s: clampUnit(x / width), v: 1 - clampUnit(y / height) });
  }
  // Other keys return before `preventDefault`, so that Tab, for example, still moves the focus.
  function onKeyDown(event: KeyboardEvent) {
    const arrow = ARROWS[event.key];
    if (!arrow) return;
    event.preventDefault();
    const step = event.shiftKey ? 0.1 : 0.01;
    onChange({ s: clampUnit(s + arrow[0] * step), v: clampUnit(v + arrow[1] * step) });
  }

  return (
    <div
      role="application"
      aria-label="Saturation and brightness"
      aria-describedby={valueId}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: it takes the arrow keys.
      tabIndex={0}
      className={styles.area}
      style={{ backgroundColor: `hsl(${h} 100% 50%)` }}
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        event.preventDefault();
        // Keeps the move and release events coming here when the pointer leaves the area during
        // the drag.
        event.currentTarget.setPointerCapture(event.pointerId);
        // Lets the arrow keys refine the colour right after a press.
        event.currentTarget.focus({ preventScroll: true });
        setDragging(true);
        // A press picks a colour without any movement. `isDragging` is still false in this render,
        // so the state is passed by hand.
        follow(event, true);
      }}
      onPointerMove={(event) => follow(event, isDragging)}
      onPointerUp={() => setDragging(false)}
      onPointerCancel={() => setDragging(false)}
      onPointerLeave={() => setHovered(undefined)}
      onKeyDown={onKeyDown}
    >
      <span
        className={styles.marker}
        style={{ left: `${s * 100}%`, top: `${(1 - v) * 100}%`, background: fill }}
      />
      {hovered && !isDragging && <span className={styles.pointer} style={hovered} />}
      <output id={valueId} className={unseen.unseen}>
        {`Saturation ${Math.round(s * 100)}%, brightness ${Math.round(v * 100)}%`}
      </output>
    </div>
  );
}
