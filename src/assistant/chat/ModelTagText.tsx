import { splitModelTagSegments } from '../../../shared/model-tags.ts';
import styles from './model-tag-text.module.css';

/** Text in which the tags of models are shown as chips. */
export const ModelTagText = ({ text }: { text: string }) => (
  <span className={styles.text} dir="auto">
    {splitModelTagSegments(text).map((segment, index) =>
      segment.type === 'text' ? (
        segment.text
      ) : (
        // biome-ignore lint/suspicious/noArrayIndexKey: the same model may be named twice.
        <span key={index} className={styles.chip} data-testid="agent-model-chip">
          {segment.label}
        </span>
      ),
    )}
  </span>
);
