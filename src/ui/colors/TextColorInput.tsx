/*
 * A field whose text is reported when the focus leaves it, while arrow keys report each step at
 * once. During editing `typed` holds the draft, and clearing it brings back the stored value.
 */
import { type KeyboardEvent, useRef, useState } from 'react';
import { ColorField, type ColorInputProps, propsOfInput } from './color-field.tsx';
import { boundNumber, readNumber, writeNumber } from './color-number.ts';

export function TextColorInput({ inputMode = 'text', ...props }: ColorInputProps) {
  const { value, onCommit, nudgeStep, nudgeShiftStep, min, max } = props;
  /** The typed text. Without the focus, the field shows the stored value. */
  const [typed, setTyped] = useState<string>();
  const isCancelled = useRef(false);
  const pending = typed ?? value;

  // Puts the bounded number into the draft too, so that the field shows what was reported.
  function commit(number: number) {
    const text = writeNumber(boundNumber(number, props), props);
    setTyped(text);
    onCommit(text);
  }
  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    const { key, shiftKey, currentTarget } = event;
    if (key === 'Enter' || key === 'Escape') {
      // Set before the blur, because `leave` runs during it and reads this.
      isCancelled.current = key === 'Escape';
      currentTarget.blur();
    }
    const direction = { ArrowUp: 1, ArrowDown: -1 }[key];
    // The arrow keys work once either step is given. The other then falls back to 1, or to 10 with
    // Shift.
    if (!direction || !(nudgeStep || nudgeShiftStep)) return;
    event.preventDefault();
    const number = readNumber(pending);
    const step = shiftKey ? (nudgeShiftStep ?? 10) : (nudgeStep ?? 1);
    if (!Number.isNaN(number)) commit(number + direction * step);
  }
  // With a limit, a number is bounded first. Other text, such as a colour name, goes out as typed,
  // so the owner has to check it.
  function leave() {
    const isNumber = !Number.isNaN(readNumber(pending));
    if (!isCancelled.current && pending !== value) {
      if (isNumber && (min !== undefined || max !== undefined)) commit(readNumber(pending));
      else onCommit(pending);
    }
    isCancelled.current = false;
    // Comes after `commit`, which sets the draft as well. The later update wins.
    setTyped(undefined);
  }

  return (
    <ColorField {...props}>
      <input
        {...propsOfInput(props)}
        inputMode={inputMode}
        value={pending}
        onFocus={({ target }) => {
          setTyped(value);
          target.select();
        }}
        onChange={({ target }) => setTyped(target.value)}
        onKeyDown={onKeyDown}
        onBlur={leave}
      />
    </ColorField>
  );
}
