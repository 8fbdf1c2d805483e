import { Info } from 'lucide-react';
import { useEffect, useId, useState } from 'react';
import { IconButton } from '../../ui/icon-button.tsx';
import styles from './mcp-connect.module.css';

/** Explains what agents can access and what they can't. */
export function AccessHint() {
  const id = useId();
  const [isOpen, setOpen] = useState(false);
  const show = () => setOpen(true);
  const hide = () => setOpen(false);
  useEffect(() => {
    if (!isOpen) return;
    // The first Escape closes only this explanation, and not the window. The focus may be anywhere in
    // it.
    const hideFirst = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.preventDefault();
      event.stopPropagation();
      setOpen(false);
    };
    addEventListener('keydown', hideFirst, true);
    return () => removeEventListener('keydown', hideFirst, true);
  }, [isOpen]);
  return (
    <span className={styles.access} onPointerEnter={show} onPointerLeave={hide}>
      <IconButton
        label="About agent access"
        testId="mcp-connect-access"
        aria-describedby={id}
        onFocus={show}
        onBlur={hide}
        onClick={show}
      >
        <Info size={14} aria-hidden />
      </IconButton>
      <span id={id} role="tooltip" hidden={!isOpen}>
        Agents can access the canvas and provider APIs only. Morlavex settings, logs, and Morly chat
        is inaccessible
      </span>
    </span>
  );
}
