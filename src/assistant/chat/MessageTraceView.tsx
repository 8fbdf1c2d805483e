import type { RunTrace } from '../trace/replay.ts';
import styles from './message.module.css';
import { ProgressList } from './ProgressList.tsx';
import { Reasoning } from './Reasoning.tsx';

/** The progress and the thoughts behind an answer of a saved conversation. */
export const MessageTraceView = ({ tasks, reasoningText }: RunTrace) => (
  <div className={styles.trace}>
    {/* An answer that was stopped or has failed says so. */}
    {tasks.length > 0 && (
      <ProgressList tasks={tasks} defaultOpen={tasks.at(-1)?.status === 'error'} />
    )}
    {reasoningText && <Reasoning text={reasoningText} />}
  </div>
);
