import { Check, RotateCw, X } from 'lucide-react';
import {
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useLayoutEffect,
  useRef,
} from 'react';
import { IconButton } from '../ui/icon-button.tsx';
import { Spinner } from '../ui/spinner.tsx';
import { LevelBars } from './LevelBars.tsx';
import styles from './voice-recorder-overlay.module.css';

interface VoiceRecorderOverlayProps {
  levelsRef: RefObject<Float32Array>;
  /** The field under the overlay, which gets the focus back. */
  field: RefObject<HTMLElement | null>;
  isStarting?: boolean;
  isTranscribing?: boolean;
  /** Why the recording could not be written down. Then the buttons offer another try. */
  trouble?: string;
  cancelOnLeft?: boolean;
  onConfirm(): void;
  onCancel(): void;
}

/**
 * Covers a text field during voice input, from the request for the microphone until the text is there.
 */
export function VoiceRecorderOverlay({
  levelsRef,
  field,
  isStarting = false,
  isTranscribing = false,
  trouble,
  cancelOnLeft = false,
  onConfirm,
  onCancel,
}: VoiceRecorderOverlayProps) {
  const overlay = useRef<HTMLDivElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each phase has something else to press
  useLayoutEffect(() => {
    const buttons = overlay.current?.querySelectorAll<HTMLElement>('button:enabled') ?? [];
    const next = Array.from(buttons).at(-1) ?? overlay.current;
    next?.focus({ preventScroll: true });
  }, [isStarting, isTranscribing, trouble]);
  useLayoutEffect(() => {
    const { current } = overlay;
    return () => {
      if (current?.contains(document.activeElement)) field.current?.focus({ preventScroll: true });
    };
  }, [field]);

  function handleKey(event: KeyboardEvent) {
    event.stopPropagation();
    if (event.key === 'Escape' && !isTranscribing) onCancel();
  }

  return (
    <div
      ref={overlay}
      className={styles.overlay}
      data-cancel-on-left={cancelOnLeft || undefined}
      role="status"
      aria-live="polite"
      tabIndex={-1}
      data-testid="voice-recorder-overlay"
      data-owns-keys
      onKeyDown={handleKey}
    >
      {isTranscribing ? (
        <p className={styles.work}>
          <Spinner />
          Transcribing voice input
        </p>
      ) : (
        <>
          <IconButton
            testId="voice-cancel"
            label="Cancel voice input"
            onMouseDown={keepFocus}
            onClick={onCancel}
          >
            <X size={16} />
          </IconButton>
          {trouble ? (
            <p className={styles.trouble}>{trouble}</p>
          ) : (
            <>
              <p className={styles.phase}>
                {isStarting ? 'Waiting for the microphone' : 'Listening'}
              </p>
              <LevelBars levelsRef={levelsRef} />
            </>
          )}
          <IconButton
            testId="voice-insert"
            label={trouble ? 'Try again' : 'Insert voice input'}
            disabled={isStarting}
            onMouseDown={keepFocus}
            // Ignores the second click of a double click on the button that started the recording.
            onClick={({ detail }) => detail < 2 && onConfirm()}
          >
            {trouble ? <RotateCw size={16} /> : <Check size={16} />}
          </IconButton>
        </>
      )}
    </div>
  );
}

const keepFocus = (event: MouseEvent) => event.preventDefault();
