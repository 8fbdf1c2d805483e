import { isAboutLeftOut, type ProgressTask } from '../trace/progress.ts';
import { Foldable } from './Foldable.tsx';
import { NewestLines } from './NewestLines.tsx';
import styles from './progress-list.module.css';
import { StateIcon } from './StateIcon.tsx';

const SHOWN_OF_MANY = 4;

/**
 * The steps that the assistant has taken. While it works, only the newest ones are shown, below what it
 * didn't get of the message.
 */
export function ProgressList({
  tasks,
  isLive = false,
  defaultOpen = false,
}: {
  tasks: readonly ProgressTask[];
  isLive?: boolean;
  defaultOpen?: boolean;
}) {
  const steps = tasks.filter((task) => !isAboutLeftOut(task));
  return (
    <Foldable title="Agent progress" chevron="left" defaultOpen={defaultOpen}>
      <Lines tasks={tasks.filter(isAboutLeftOut)} />
      <NewestLines isLong={isLive && steps.length > SHOWN_OF_MANY} what="steps">
        <Lines tasks={steps} />
      </NewestLines>
    </Foldable>
  );
}

const Lines = ({ tasks }: { tasks: readonly ProgressTask[] }) =>
  tasks.length > 0 && (
    <ul className={styles.tasks}>
      {tasks.map(({ id, status, text }) => (
        <li key={id} data-state={status}>
          <StateIcon state={status} />
          {text}
        </li>
      ))}
    </ul>
  );
