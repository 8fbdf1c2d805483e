import { type AppearanceSettings, useAppearance } from '../../ui/appearance.ts';
import { Button } from '../../ui/button.tsx';
import styles from './loader.module.css';

interface GenerationLoaderProps {
  label?: string;
  prompt?: string;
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
  onCancel,
  loaderStyle,
  preview = false,
}: GenerationLoaderProps) {
  const chosenStyle = useAppearance('generationLoaderStyle');
  const isOrbit = (loaderStyle ?? chosenStyle) === 'orbit-dots';
  const told = preview
    ? ({ 'aria-hidden': true } as const)
    : ({ role: 'status', 'aria-live': 'polite', 'aria-label': label } as const);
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
          {prompt && <span className={styles.prompt}>“{prompt}”</span>}
          {onCancel && (
            <Button
              testId="generation-cancel"
              className={styles.cancel}
              onPointerDown={(event) => event.stopPropagation()}
              onClick={(event) => {
                event.stopPropagation();
                onCancel();
              }}
            >
              Cancel
            </Button>
          )}
        </div>
      </div>
    </div>
  );
}
