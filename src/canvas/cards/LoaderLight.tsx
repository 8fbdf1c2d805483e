import { type ComponentProps, type CSSProperties, useState } from 'react';
import { type AppearanceSettings, useAppearance } from '../../ui/appearance.ts';
import styles from './loader.module.css';

interface LoaderLightProps extends ComponentProps<'div'> {
  /** The animation, when it is not the one from the person's settings. */
  loaderStyle?: AppearanceSettings['generationLoaderStyle'];
  isLeaving?: boolean;
}

/** The moving light over a card while its result is being made, with the words on it. */
export function LoaderLight({ loaderStyle, isLeaving, children, ...rest }: LoaderLightProps) {
  const chosenStyle = useAppearance('generationLoaderStyle');
  const isOrbit = (loaderStyle ?? chosenStyle) === 'orbit-dots';
  // All lights move in step, so that the next one on a card goes on where the last one was.
  const [age] = useState(() => performance.now());
  return (
    <div
      {...rest}
      className={isOrbit ? styles.orbit : styles.beam}
      style={{ '--age': `${-age}ms` } as CSSProperties}
      data-loader-style={isOrbit ? 'orbit-dots' : 'pulse-beam'}
      data-leaving={isLeaving || undefined}
    >
      <div className={isOrbit ? undefined : styles.panel}>{children}</div>
    </div>
  );
}
