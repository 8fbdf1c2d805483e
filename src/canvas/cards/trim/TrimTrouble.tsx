import { useNodeField } from '../../../document/store.ts';
import styles from './trim.module.css';

/** The reason why the last cut failed, shown in the range editor. */
export function TrimTrouble({ id }: { id: string }) {
  const message = useNodeField(id, 'errorMessage');
  return message ? (
    <p role="alert" className={styles.trouble}>
      {message}
    </p>
  ) : null;
}
