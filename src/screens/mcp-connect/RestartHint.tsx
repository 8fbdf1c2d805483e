import styles from './mcp-connect.module.css';

/** The text keeps its space while it is hidden. */
export const RestartHint = ({ isShown }: { isShown: boolean }) => (
  <p className={styles.restart} data-shown={isShown} data-testid="mcp-connect-restart">
    Restart your agent after setup to load the connection.
  </p>
);
