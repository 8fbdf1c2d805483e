import { ClosingNotice } from './ClosingNotice.tsx';
import { RestartNotice } from './RestartNotice.tsx';
import { SaveTrouble } from './SaveTrouble.tsx';
import styles from './standing-notices.module.css';

/** Notices that stay until the person has acted on them. */
export const StandingNotices = () => (
  <div className={styles.notices}>
    <SaveTrouble />
    <ClosingNotice />
    <RestartNotice />
  </div>
);
