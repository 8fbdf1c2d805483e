/*
 * Opens the browser's screen picker and reports the chosen colour as text. Where that picker is
 * missing, a hidden colour input takes its place and reports through the same callback.
 */
import { useRef } from 'react';
import { IconButton } from '../icon-button.tsx';
import { KIT_ICONS } from '../kit-icons.ts';
import unseen from '../unseen.module.css';

/** Missing in some browsers. */
type ScreenPicker = new () => { open(): Promise<{ sRGBHex: string }> };

/** Takes a colour from anywhere on the screen. */
export function EyedropperButton({ onPick }: { onPick(color: string): void }) {
  const field = useRef<HTMLInputElement>(null);
  async function open() {
    const { EyeDropper } = window as { EyeDropper?: ScreenPicker };
    // The click opens the browser's own colour chooser, and its choice arrives through `onChange`
    // of the input.
    if (!EyeDropper) return field.current?.click();
    // The promise rejects when the person cancels, which here means that nothing is reported.
    const picked = await new EyeDropper().open().catch(() => undefined);
    if (picked) onPick(picked.sRGBHex);
  }
  return (
    <>
      <IconButton label="Pick color from screen" testId="color-picker-eyedropper" onClick={open}>
        <KIT_ICONS.pipette size={16} aria-hidden />
      </IconButton>
      <input
        ref={field}
        type="color"
        tabIndex={-1}
        aria-hidden
        className={unseen.unseen}
        onChange={({ target }) => onPick(target.value)}
      />
    </>
  );
}
