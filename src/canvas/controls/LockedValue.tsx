import type { Locked } from '../../../shared/models/model-settings.ts';
import styles from './controls.module.css';

/** A setting that can't be chosen at the moment. The tooltip says why. */
export const LockedValue = ({ testId, value, reason }: Locked<string> & { testId: string }) => (
  <span className={styles.locked} title={reason} data-testid={testId}>
    {value}
  </span>
);
