/*
 * Turns a press of the pointer or the space bar into a held state, and an effect turns that state
 * into one start and one matching end. The press is noticed on the button, but the release on the
 * window, so it counts wherever the pointer is by then.
 */
import { Eye, EyeOff } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { PanelIconButton } from '../ToolPanel.tsx';
import styles from './compare-button.module.css';

interface CompareButtonProps {
  disabled: boolean;
  onHoldStart(): void;
  onHoldEnd(): void;
}

const isSpace = ({ key }: { key: string }) => key === ' ' || key === 'Spacebar';

/** While this button is held, the picture is shown without the current effect. */
export function CompareButton({ disabled, onHoldStart, onHoldEnd }: CompareButtonProps) {
  const [isHeld, setHeld] = useState(false);
  // Effect events call the latest callbacks without being dependencies, so a new callback during a
  // hold doesn't end and restart it.
  const start = useEffectEvent(onHoldStart);
  const end = useEffectEvent(onHoldEnd);

  useEffect(() => {
    if (!isHeld) return;
    start();
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    const release = () => setHeld(false);
    // Blur doesn't bubble, but the capturing listener on the window also gets it from elements
    // inside the page.
    for (const event of ['pointerup', 'pointercancel', 'blur']) {
      window.addEventListener(event, release, options);
    }
    window.addEventListener('keyup', (event) => isSpace(event) && release(), options);
    // Runs on release and also on unmounting, so the picture doesn't stay in the comparison.
    return () => {
      listening.abort();
      end();
    };
  }, [isHeld]);

  return (
    <PanelIconButton
      label="Hold to preview without current effect"
      tip="Hold to compare"
      testId="image-edit-effect-preview"
      aria-pressed={isHeld}
      disabled={disabled}
      onPointerDown={({ button, currentTarget }) => {
        if (button !== 0) return;
        // The focus moves before the window listeners exist, so the blur of the element that had
        // it can't end this hold.
        currentTarget.focus({ preventScroll: true });
        setHeld(true);
      }}
      // A resting finger would open the browser's context menu.
      onContextMenu={(event) => event.preventDefault()}
      onKeyDown={(event) => {
        if (!isSpace(event)) return;
        event.preventDefault();
        // A key that is still down after the hold has ended doesn't start a new one by repeating.
        if (!event.repeat) setHeld(true);
      }}
      onKeyUp={(event) => {
        if (isSpace(event)) event.preventDefault();
      }}
    >
      <span className={styles.icons} data-held={isHeld}>
        <Eye size={20} aria-hidden />
        <EyeOff size={20} aria-hidden />
      </span>
    </PanelIconButton>
  );
}
