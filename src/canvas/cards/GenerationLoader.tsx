import type { ReactNode } from 'react';
import { type AppearanceSettings, useAppearance } from '../../ui/appearance.ts';
import { Button } from '../../ui/button.tsx';
import styles from './loader.module.css';

interface GenerationLoaderProps {
  label?: string;
  prompt?: string;
  /** More pressing than the prompt. */
  note?: string;
  /** What else can be done than to cancel. */
  children?: ReactNode;
  onCancel?(): void;
  /** Instead of the look that the person chose. */
  loaderStyle?: AppearanceSettings['generationLoaderStyle'];
  /** Shows the look without telling of a generation. */
  preview?: boolean;
}

/** Lies over a card's picture while a new one is made. */
export function GenerationLoader({
  label = 'Generating image',
  prompt,
  note,
  children,
  onCancel,
  loaderStyle,
  preview = false,
}: GenerationLoaderProps) {
  const chosenStyle = useAppearance('generationLoaderStyle');
  const isOrbit = (loaderStyle ?? chosenStyle) === 'orbit-dots';
  const told = preview
    ? ({ 'aria-hidden': true } as const)
    : // Busy for as long as it is there: one hears of the end, not of each step of each card.
      ({ role: 'status', 'aria-live': 'polite', 'aria-busy': true, 'aria-label': label } as const);
  return (
    <div
      {...told}
      className={isOrbit ? styles.orbit : styles.beam}
      data-testid="generation-loader"
      data-loader-style={isOrbit ? 'orbit-dots' : 'pulse-beam'}
    >
      <div className={isOrbit ? undefined : styles.panel}>
        <div className={styles.words}>
          <span className={styles.label}>{label}</span>
          {note ? (
            <span className={styles.note}>{note}</span>
          ) : (
            prompt && <span className={styles.prompt}>“{prompt}”</span>
          )}
          {(children || onCancel) && (
            <div className={styles.actions}>
              {children}
              {onCancel && (
                <LoaderButton testId="generation-cancel" onPress={onCancel}>
                  Cancel
                </LoaderButton>
              )}
            </div>
          )}
        </div>
      </div>
    </div>
  );
}

interface LoaderButtonProps {
  testId: string;
  autoFocus?: boolean;
  children: ReactNode;
  onPress(): void;
}

/** A press on it does not reach the card. */
export const LoaderButton = ({ onPress, ...rest }: LoaderButtonProps) => (
  <Button
    {...rest}
    className={styles.action}
    onPointerDown={(event) => event.stopPropagation()}
    onClick={(event) => {
      event.stopPropagation();
      onPress();
    }}
  />
);
