import styles from './message-screen.module.css';

/** Shown in place of the application while another tab of the browser has it open. */
export const OtherTabNotice = () => (
  <main className={styles.screen} role="status" data-testid="other-tab-notice">
    <h1 className={styles.heading}>Morlavex is open in another tab.</h1>
    <p className={styles.text}>Close that one to go on here.</p>
  </main>
);
