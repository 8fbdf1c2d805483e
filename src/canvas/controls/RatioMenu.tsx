/*
 * Fills in an `OptionMenu` for aspect ratios and gives each option a small frame as its icon.
 * `current` is taken out of the props because the button's face needs it too, and reads "Auto"
 * without it.
 */
import { parseAspectRatioLabel } from '../../../shared/models/aspect-ratio.ts';
import styles from './controls.module.css';
import { OptionMenu } from './OptionMenu.tsx';

interface RatioMenuProps {
  heading: string;
  options: readonly string[];
  current: string | undefined;
  onChoose(option: string): void;
}

/**
 * The frame's longer side fills its box: the width for 16:9, the height for 9:16.
 */
export const RatioMenu = ({ current, ...rest }: RatioMenuProps) => (
  <OptionMenu
    testId="node-aspect-ratio"
    face={current || 'Auto'}
    current={current}
    iconOf={(option) => <RatioShape ratio={parseAspectRatioLabel(option)} />}
    {...rest}
  />
);

/** A small frame in the given ratio; for "Auto" it is dashed. */
const RatioShape = ({ ratio }: { ratio: number | undefined }) => (
  <span className={styles.ratio}>
    <span
      data-open={ratio === undefined || undefined}
      style={{ aspectRatio: ratio ?? 1, [(ratio ?? 1) >= 1 ? 'width' : 'height']: '100%' }}
    />
  </span>
);
