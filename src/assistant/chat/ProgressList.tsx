import type { ProgressTask } from '../trace/progress.ts';
import { Foldable } from './Foldable.tsx';
import { Newest } from './Newest.tsx';
import styles from './progress-list.module.css';
import { StateIcon } from './StateIcon.tsx';

const SHOWN_OF_MANY = 4;

/** What the assistant has done so far, step by step. While it works, the newest steps are enough. */
export const ProgressList = ({
  tasks,
  isLive = false,
  defaultOpen = false,
}: {
  tasks: readonly ProgressTask[];
  isLive?: boolean;
  defaultOpen?: boolean;
}) => (
  <Foldable title="Agent progress" chevron="left" defaultOpen={defaultOpen}>
    <Newest isLong={isLive && tasks.length > SHOWN_OF_MANY} what="steps">
      <ul className={styles.tasks}>
        {tasks.map(({ id, status, text }) => (
          <li key={id}>
            <StateIcon state={status} />
            {text}
          </li>
        ))}
      </ul>
    </Newest>
  </Foldable>
);
