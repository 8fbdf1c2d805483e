/*
 * Renders a decorative square spinner, 16 pixels wide by default, hidden from screen readers.
 */
import styles from './spinner.module.css';

export const Spinner = ({ size = 16 }: { size?: number }) => (
  <span className={styles.spinner} style={{ width: size, height: size }} aria-hidden />
);
