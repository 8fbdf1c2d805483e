/*
 * Shows a corner button with the number of live jobs and, in a native popover, the history of the
 * queue with its progress. The browser opens and closes the popover, and its toggle event sets
 * isOpen, so a click outside takes the same path as the button. The panel and its history read the
 * same queue store and share wasSeen, which feeds both the alert and the split into current and
 * read jobs.
 */
import { ListVideo, X } from 'lucide-react';
import { useId, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { generationQueue } from '../generation/generate-node.ts';
import { Button } from '../ui/button.tsx';
import { playClickSound, playHoverSound } from '../ui/sounds/use-sounds.ts';
import { QueueRow } from './QueueRow.tsx';
import { findAlert, queueEntryReadKey, sortHistory } from './queue-history.ts';
import { getProgress, isExecuting, isLive, type QueueJob } from './queue-job.ts';
import styles from './queue-panel.module.css';

/** What finished in an earlier session is no news. */
const WINDOW_OPENED = new Date().toISOString();

/** The queue in the lower left corner: a small indicator that opens into its history. */
export function QueueStatusPanel() {
  const id = useId();
  // An id from useId can hold characters that a CSS name can't, such as colons: ":r1:" becomes
  // "--queue-r1". The button and the popover use the same name, which ties the panel's place to
  // the button.
  const anchorName = `--queue-${id.replace(/\W/g, '')}`;
  const panel = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  const [readKeys, setReadKeys] = useState<ReadonlySet<string>>(new Set());
  const queue = useStore(generationQueue.store);
  const { jobs } = queue;

  // A job counts as seen when its key was marked at a closing, or when its last update came before
  // this module was loaded. ISO times in the same form sort as text in the order of time. A job
  // without a time compares as "" and so counts as seen.
  const wasSeen = (job: QueueJob) =>
    readKeys.has(queueEntryReadKey(job)) || (job.updatedAt ?? '') < WINDOW_OPENED;
  // An open panel shows the news itself, so the button needs no alert.
  const alert = isOpen ? undefined : findAlert(jobs, wasSeen);
  const waiting = jobs.filter(isLive).length;

  // Marks jobs as read on closing, not on opening, so that new ones keep their place while the
  // person looks at them. Live jobs are left out, so that their end can still be news. The set is
  // built anew from the present jobs, which lets go of keys whose jobs have left the queue.
  function follow(isNowOpen: boolean) {
    setOpen(isNowOpen);
    if (isNowOpen) playClickSound();
    else setReadKeys(new Set(jobs.filter((job) => !isLive(job)).map(queueEntryReadKey)));
  }

  return (
    <div className={styles.corner} data-canvas-overlay data-testid="queue-indicator">
      <button
        type="button"
        className={styles.indicator}
        style={{ anchorName }}
        title="Queue history"
        aria-label="Open queue history"
        aria-expanded={isOpen}
        data-testid="queue-history-button"
        data-executing={isExecuting(queue)}
        popoverTarget={id}
        onPointerEnter={playHoverSound}
      >
        <ListVideo size={17} />
        {waiting > 0 && <span className={styles.count}>{waiting}</span>}
        {alert && (
          <span className={styles.alert} data-tone={alert} data-testid="queue-alert-indicator" />
        )}
      </button>
      <div
        ref={panel}
        id={id}
        popover="auto"
        className={styles.panel}
        style={{ positionAnchor: anchorName }}
        onToggle={(event) => follow(event.newState === 'open')}
      >
        {isOpen && <QueueHistory wasSeen={wasSeen} onClose={() => panel.current?.hidePopover()} />}
      </div>
    </div>
  );
}

interface QueueHistoryProps {
  wasSeen(job: QueueJob): boolean;
  /**
   * Just hides the popover; the toggle event that follows marks the jobs as read.
   */
  onClose(): void;
}

function QueueHistory({ wasSeen, onClose }: QueueHistoryProps) {
  const queue = useStore(generationQueue.store);
  const { jobs, runs } = queue;
  const { current, read } = sortHistory(jobs, wasSeen);
  return (
    <section className={styles.history} aria-label="Generation Queue">
      <header className={styles.header}>
        <h2>Generation Queue</h2>
        <span className={styles.runs}>{runs.length} Runs</span>
        <button
          type="button"
          className={styles.close}
          aria-label="Close queue history"
          data-testid="queue-close-button"
          onClick={onClose}
        >
          <X size={15} />
        </button>
      </header>
      {jobs.length === 0 ? (
        <p className={styles.empty} data-testid="queue-history-empty">
          Queue history is empty.
        </p>
      ) : (
        <>
          <ProgressLine {...getProgress(queue)} />
          <ul className={styles.list} data-testid="queue-history-list">
            {current.map((job) => (
              <QueueRow key={job.jobId} job={job} />
            ))}
            {read.length > 0 && current.length > 0 && (
              <li className={styles.divider} data-testid="queue-read-divider" aria-hidden />
            )}
            {read.map((job) => (
              <QueueRow key={job.jobId} job={job} />
            ))}
          </ul>
        </>
      )}
      {jobs.some(isLive) && (
        <footer className={styles.footer}>
          <Button testId="queue-cancel-button" onClick={generationQueue.cancelQueue}>
            Cancel queue
          </Button>
        </footer>
      )}
    </section>
  );
}

function ProgressLine({ current, total }: { current: number; total: number }) {
  // Kept within 0 and 100 for the bar's width: 3 of 4 gives 75, and 5 of 4 gives 100 instead of
  // 125. The total must be above 0, since 0 / 0 is NaN and passes through both bounds.
  const percent = Math.min(100, Math.max(0, (current / total) * 100));
  return (
    <div
      className={styles.progress}
      role="progressbar"
      aria-label="Queue progress"
      aria-valuenow={Math.round(percent)}
    >
      <span style={{ width: `${percent}%` }} />
    </div>
  );
}
