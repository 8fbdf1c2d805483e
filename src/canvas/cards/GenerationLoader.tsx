import type { ReactNode } from 'react';
import type { AppearanceSettings } from '../../ui/appearance.ts';
import { Button } from '../../ui/button.tsx';
import { ignoreDoubleClick } from '../../ui/ignore-double-click.ts';
import { LoaderLight } from './LoaderLight.tsx';
import styles from './loader.module.css';

interface GenerationLoaderProps {
  label?: string;
  prompt?: string;
  /** Shown in place of the prompt. */
  note?: string;
  /** What the inputs behind the cover are used for. The cover lets them through, and the prompt is left out. */
  inputs?: ReactNode;
  /** More buttons beside "Cancel". */
  children?: ReactNode;
  /** The card only waits for its turn. It is drawn without motion, since hundreds may wait at once. */
  isWaiting?: boolean;
  onCancel?(): void;
  /** The animation, when it is not the one from the person's settings. */
  loaderStyle?: AppearanceSettings['generationLoaderStyle'];
  /** A sample for the settings, which screen readers don't announce. */
  preview?: boolean;
}

/** The cover over a card while its result is being generated. */
export function GenerationLoader({
  label = 'Generating image',
  prompt,
  note,
  inputs,
  children,
  isWaiting,
  onCancel,
  loaderStyle,
  preview = false,
}: GenerationLoaderProps) {
  const told = preview
    ? ({ 'aria-hidden': true } as const)
    : // While it is busy, screen readers don't read out each step, only the end.
      ({ role: 'status', 'aria-live': 'polite', 'aria-busy': true, 'aria-label': label } as const);
  return (
    <LoaderLight
      {...told}
      loaderStyle={loaderStyle}
      data-testid="generation-loader"
      data-waiting={isWaiting || undefined}
      data-clear={inputs !== undefined || undefined}
    >
      <div className={styles.words}>
        <span className={styles.label}>{label}</span>
        {note ? (
          <span className={styles.note}>{note}</span>
        ) : (
          prompt && inputs === undefined && <span className={styles.prompt}>“{prompt}”</span>
        )}
        {inputs}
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
    </LoaderLight>
  );
}

interface LoaderButtonProps {
  testId: string;
  title?: string;
  autoFocus?: boolean;
  children: ReactNode;
  onPress(): void;
}

/**
 * A button on the loader. Pressing it neither selects nor drags the card. Often another one takes its place,
 * which a double click must not press too.
 */
export const LoaderButton = ({ onPress, ...rest }: LoaderButtonProps) => (
  <Button
    {...rest}
    className={styles.action}
    onClick={(event) => {
      event.stopPropagation();
      ignoreDoubleClick(onPress)(event);
    }}
  />
);
