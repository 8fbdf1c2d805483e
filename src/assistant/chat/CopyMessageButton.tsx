/*
 * Copies a message as plain text together with its formatted form, and shows the outcome on the
 * button for a moment. A press sets the state, which picks icon, label and note from `faces`, and
 * an effect then returns it to idle.
 */
import { Check, Copy } from 'lucide-react';
import { type RefObject, useEffect, useState } from 'react';
import { copyTextToClipboard } from '../../ui/copy-text-to-clipboard.ts';
import { formattedTextOf } from '../../ui/formatted-text.ts';
import styles from './message.module.css';

const SHOWN_MS = 1600;

const faces = {
  idle: { label: 'Copy message', note: '' },
  copied: { label: 'Copied message', note: 'Copied' },
  failed: { label: 'Copy failed', note: 'Copy failed' },
};

interface CopyMessageButtonProps {
  text: string;
  /** The element that shows the text with its formats, if it has some. */
  formatted?: RefObject<HTMLElement | null>;
}

export function CopyMessageButton({ text, formatted }: CopyMessageButtonProps) {
  // `at` tells presses with the same outcome apart. Without it, a second copy after 1000 ms would
  // keep the first timer and lose its note 600 ms later.
  const [{ state, at }, setResult] = useState({ state: 'idle' as keyof typeof faces, at: 0 });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each press starts the wait anew.
  useEffect(() => {
    if (state === 'idle') return;
    const timer = setTimeout(() => setResult({ state: 'idle', at: 0 }), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [state, at]);
  const { label, note } = faces[state];
  const Icon = state === 'copied' ? Check : Copy;
  return (
    <button
      type="button"
      className={styles.small}
      aria-label={label}
      data-testid="agent-copy-message"
      onClick={async () => {
        if (!text) return;
        // A new range is empty, and stays so when there is no formatted element.
        const shown = document.createRange();
        if (formatted?.current) shown.selectNodeContents(formatted.current);
        // Handling both outcomes here turns a rejected copy into the failed face instead of an
        // unhandled rejection.
        const done = await copyTextToClipboard(text, formattedTextOf(shown)).then(
          () => 'copied' as const,
          () => 'failed' as const,
        );
        setResult({ state: done, at: Date.now() });
      }}
    >
      <Icon size={13} aria-hidden />
      {note && (
        <span className={styles.bubbleNote} role="status">
          {note}
        </span>
      )}
    </button>
  );
}
