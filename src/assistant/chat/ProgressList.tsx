import type { ProgressTask } from '../trace/progress.ts';
import { Foldable } from './Foldable.tsx';
import { NewestLines } from './NewestLines.tsx';
import styles from './progress-list.module.css';
import { StateIcon } from './StateIcon.tsx';

const SHOWN_OF_MANY = 4;

/** The steps that the assistant has taken. While it works, only the newest ones are shown. */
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
    <NewestLines isLong={isLive && tasks.length > SHOWN_OF_MANY} what="steps">
      <ul className={styles.tasks}>
        {tasks.map(({ id, status, text }) => (
          <li key={id} data-state={status}>
            <StateIcon state={status} />
            {text}
          </li>
        ))}
      </ul>
    </NewestLines>
  </Foldable>
);
