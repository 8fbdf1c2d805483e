import { useNodeField } from '../../../document/store.ts';
import styles from './trim.module.css';

/** Why the last cut failed, where the range can be set anew. */
export function TrimTrouble({ id }: { id: string }) {
  const message = useNodeField(id, 'errorMessage');
  return message ? (
    <p role="alert" className={styles.trouble}>
      {message}
    </p>
  ) : null;
}
