import type { ProgressTask } from '../trace/progress.ts';
import { Foldable } from './Foldable.tsx';
import styles from './progress-list.module.css';
import { StateIcon } from './StateIcon.tsx';

/** What the assistant has done so far, step by step. */
export const ProgressList = ({
  tasks,
  defaultOpen = false,
}: {
  tasks: readonly ProgressTask[];
  defaultOpen?: boolean;
}) => (
  <Foldable title="Agent progress" chevron="left" defaultOpen={defaultOpen}>
    <ul className={styles.tasks}>
      {tasks.map(({ id, status, text }) => (
        <li key={id}>
          <StateIcon state={status} />
          {text}
        </li>
      ))}
    </ul>
  </Foldable>
);
