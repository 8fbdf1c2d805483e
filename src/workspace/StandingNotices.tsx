import { ClosingNotice } from './ClosingNotice.tsx';
import { RestartNotice } from './RestartNotice.tsx';
import { SaveTrouble } from './SaveTrouble.tsx';
import styles from './standing-notices.module.css';

/** What stays true until somebody does something about it. */
export const StandingNotices = () => (
  <div className={styles.notices}>
    <SaveTrouble />
    <ClosingNotice />
    <RestartNotice />
  </div>
);
