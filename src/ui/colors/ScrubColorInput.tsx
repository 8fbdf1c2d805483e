/*
 * A number field that is changed by dragging sideways, by keys or by typing. While `typed` is
 * undefined the field shows the stored value and a press begins a drag. A release without movement
 * focuses the input instead, which sets `typed` and so turns dragging off until the focus leaves.
 * All new numbers pass through `commit`, which bounds, formats and reports them.
 */
import { type KeyboardEvent, type PointerEvent, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import styles from './color-field.module.css';
import { ColorField, type ColorInputProps, propsOfInput } from './color-field.tsx';
import { boundNumber, readNumber, writeNumber } from './color-number.ts';

/** How far, in pixels, a pressed pointer has to move before it changes the number, so that a click changes nothing. */
const CLICK_DISTANCE = 3;

interface Scrub {
  /** The exact number. The one that was reported is rounded. */
  number: number;
  /** The distance since the last step. Small movements add up. */
  travel: number;
  hasMoved: boolean;
}

export function ScrubColorInput({ inputMode = 'numeric', ...props }: ColorInputProps) {
  const { value, onCommit, nudgeStep = 1, nudgeShiftStep = 10, min, max, wrap } = props;
  const [typed, setTyped] = useState<string>();
  const [cursor, setCursor] = useState<{ left: number; top: number }>();
  // Present from press to release. It is a ref because the next pointer event needs the latest
  // numbers, whether or not a render came between.
  const scrub = useRef<Scrub>(undefined);
  // Set by Escape just before the blur, so that `leave` drops the typed text.
  const isCancelled = useRef(false);
  const number = readNumber(value);
  const shown = Number.isNaN(number) ? '' : writeNumber(number, props);
  const isTyping = typed !== undefined;

  // Returns the number for a drag, which goes on from it, and the text for the keys, which show it
  // in the field.
  function commit(next: number) {
    // The largest number is a valid value. Only beyond it does the field start again at the smallest.
    const isInside = wrap && next >= (min ?? next) && next <= (max ?? next);
    // A missing limit was replaced by `next` itself above, so that side of the check holds.
    const bounded = isInside ? next : boundNumber(next, props);
    const text = writeNumber(bounded, props);
    onCommit(text);
    return { bounded, text };
  }

  const stepOf = ({ shiftKey }: { shiftKey: boolean }) => (shiftKey ? nudgeShiftStep : nudgeStep);

  function onPointerMove(event: PointerEvent<HTMLElement>) {
    const current = scrub.current;
    if (!current) return;
    const { movementX, currentTarget, clientX, clientY } = event;
    current.travel += movementX;
    const { travel } = current;
    // Two movements of 1 pixel give a travel of 2 and change nothing. A third makes 3, and all 3
    // count: with a step of 1, the number 10 becomes 13. From then on, 1 pixel is enough.
    // Movements back and forth cancel out.
    if (Math.abs(travel) < (current.hasMoved ? 1 : CLICK_DISTANCE)) return;
    current.travel = 0;
    if (!current.hasMoved) {
      current.hasMoved = true;
      // With the pointer locked, a drag can go on beyond the edge of the screen.
      Promise.resolve(currentTarget.requestPointerLock()).catch(() => {});
    }
    // Continues from the bounded number, so a drag far beyond the maximum responds at once when it
    // turns back.
    current.number = commit(current.number + travel * stepOf(event)).bounded;
    // Without the lock the real cursor is still visible, so none is drawn.
    if (document.pointerLockElement !== currentTarget) return setCursor(undefined);
    // Starts where the pointer was locked and re-enters on the other side: in a window 1000 wide,
    // 995 moved by 10 gives 5, and 2 moved by -5 gives 997.
    setCursor(({ left, top } = { left: clientX, top: clientY }) => ({
      left: (left + movementX + innerWidth) % innerWidth,
      top,
    }));
  }
  // After a drag the input loses the focus. After a mere click it gains it, since the press itself
  // was kept from doing so. While typing there is no scrub, and neither happens.
  function onPointerUp({ currentTarget }: PointerEvent<HTMLElement>) {
    const input = currentTarget.querySelector('input');
    if (scrub.current?.hasMoved) input?.blur();
    else if (scrub.current) input?.focus();
    stopScrubbing();
  }
  // Also runs when the browser cancels the pointer. Releasing the lock does nothing if none is
  // held.
  function stopScrubbing() {
    scrub.current = undefined;
    setCursor(undefined);
    document.exitPointerLock();
  }

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    const { key, currentTarget } = event;
    if (key === 'Enter' || key === 'Escape') {
      // Has to come before the blur, which runs `leave` at once.
      isCancelled.current = key === 'Escape';
      currentTarget.blur();
      return;
    }
    // Steps start from the text being typed, even if it is not yet reported. An empty or
    // unreadable text counts as 0.
    const from = readNumber(typed ?? value) || 0;
    const next = {
      ArrowUp: from + stepOf(event),
      ArrowDown: from - stepOf(event),
      Home: min,
      End: max,
    }[key];
    // Covers other keys, and also Home and End without a limit, which then move the caret as
    // usual.
    if (next === undefined) return;
    event.preventDefault();
    setTyped(commit(next).text);
  }
  // Unreadable text is dropped and the stored value shows again. A number that equals the stored
  // one is not reported again. Escape does not take back steps already made with the arrow keys.
  function leave() {
    const next = readNumber(typed ?? '');
    if (!isCancelled.current && !Number.isNaN(next) && next !== number) commit(next);
    isCancelled.current = false;
    setTyped(undefined);
  }

  return (
    <ColorField
      {...props}
      area={{
        onPointerDown(event) {
          // While typing, a press is left to the browser, which places the caret or selects text.
          if (event.button !== 0 || isTyping) return;
          event.preventDefault();
          event.currentTarget.setPointerCapture(event.pointerId);
          scrub.current = { number: number || 0, travel: 0, hasMoved: false };
        },
        onPointerMove,
        onPointerUp,
        onPointerCancel: stopScrubbing,
      }}
      isScrubbable={!isTyping}
    >
      <input
        {...propsOfInput(props)}
        role="spinbutton"
        aria-valuenow={Number.isNaN(number) ? undefined : number}
        aria-valuemin={min}
        aria-valuemax={max}
        aria-valuetext={shown}
        inputMode={inputMode}
        value={typed ?? shown}
        onFocus={({ target }) => {
          setTyped(shown);
          target.select();
        }}
        onChange={({ target }) => setTyped(target.value)}
        onKeyDown={onKeyDown}
        onBlur={leave}
      />
      {cursor && createPortal(<ScrubCursor {...cursor} />, document.body)}
    </ColorField>
  );
}

/** The cursor that is drawn while the real pointer is locked. */
const ScrubCursor = (place: { left: number; top: number }) => (
  <svg
    className={styles.cursor}
    style={place}
    width={24}
    height={14}
    viewBox="0 0 24 14"
    aria-hidden
  >
    <path d="M1 7l6-6v4h10V1l6 6-6 6V9H7v4z" fill="#000" stroke="#fff" />
  </svg>
);
