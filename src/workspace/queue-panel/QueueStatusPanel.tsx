/*
 * Shows the state of the generation queue on a corner button and, in a popover, the list of jobs
 * behind it. Both read the same store: the button directly, the list through a deferred value, so
 * the button can be ahead of the list for a moment. The popover's toggle event ties the two
 * together: it sets isOpen, which mounts the list, and on closing it calls markRead. Generating
 * and cancelling go out through the queue's own functions, and the result comes back as a change
 * of the store, not as local state.
 */
import { ListVideo, X } from 'lucide-react';
import { memo, useDeferredValue, useEffect, useId, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { clamp } from '../../../shared/clamp.ts';
import { countWithNoun } from '../../../shared/count.ts';
import type { WaitingQueue } from '../../../shared/library-documents.ts';
import { describeRequest, generateNodes, generationQueue } from '../../queue/index.ts';
import { getProgress, isExecuting, isLive, type QueueJob } from '../../queue/queue-job.ts';
import { describeWaiting, findWaitingElsewhere } from '../../queue/waiting-elsewhere.ts';
import { Button } from '../../ui/button.tsx';
import { IconButton } from '../../ui/icon-button.tsx';
import popupStyles from '../../ui/popup.module.css';
import light from '../../ui/running-light.module.css';
import { playClickSound, playHoverSound } from '../../ui/sounds/use-sounds.ts';
import { speak } from '../../ui/spoken-news.tsx';
import { togglePopover } from '../../ui/toggle-popover.ts';
import { watchTabToCanvas } from '../../ui/watch-tab-to-canvas.ts';
import { QueueRow } from './QueueRow.tsx';
import { findAlert, sortHistory } from './queue-history.ts';
import styles from './queue-panel.module.css';

/**
 * The keys are the values that findAlert can return, so a new one there needs its words here. The
 * button's label takes the words, while the coloured mark takes the key itself as its data-tone.
 */
const ALERTS = { success: 'new results', error: 'something failed' };

/** The queue's button in the lower left corner, which opens the list of generations. */
export function QueueStatusPanel() {
  const id = useId();
  // An anchor name must be a valid CSS identifier, and the ids of useId contain other characters.
  // An id such as ":r1:" gives "--queue-r1". The button and the panel must use the same string, or
  // the panel loses its place beside the button.
  const anchorName = `--queue-${id.replace(/\W/g, '')}`;
  const panel = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  const queue = useStore(generationQueue.store);
  const { jobs } = queue;

  // With the list open the person already sees what finished, so the mark is left out until it
  // closes.
  const alert = isOpen ? undefined : findAlert(jobs);
  const waiting = jobs.filter(isLive).length;
  // Parts that don't apply are false or undefined and are filtered out before joining. Three live
  // jobs and an unread failure make the label "Open queue history, 3 to go, something failed".
  const news = [waiting > 0 && `${waiting} to go`, alert && ALERTS[alert]].filter(Boolean);

  // Called from the popover's toggle event, so it also runs when the browser closes the panel
  // itself, after Escape or a press outside. A click handler alone would miss those and leave
  // isOpen true.
  function follow(isNowOpen: boolean) {
    setOpen(isNowOpen);
    // Reading is noted on closing, not on opening: sortHistory puts read jobs below the divider,
    // so marking them earlier would move the news away just as the person looks for it.
    if (isNowOpen) playClickSound();
    else generationQueue.markRead();
  }

  // The panel's element is always present, since popoverTarget and the ref need it, but its
  // content is mounted only while it is open. A closed list therefore costs no rendering when the
  // queue changes.
  return (
    <div className={styles.corner} data-canvas-overlay data-testid="queue-indicator">
      <button
        type="button"
        className={`${styles.indicator} ${isExecuting(queue) ? light.light : ''}`}
        style={{ anchorName }}
        title="Queue history"
        aria-label={['Open queue history', ...news].join(', ')}
        // biome-ignore lint/a11y/useValidAriaValues: without it the title is read out after the name.
        aria-description=""
        aria-expanded={isOpen}
        data-testid="queue-history-button"
        data-executing={isExecuting(queue)}
        popoverTarget={id}
        onPointerEnter={playHoverSound}
        onClick={(event) => togglePopover(event, panel.current!, setOpen)}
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
        tabIndex={-1}
        className={`${popupStyles.popup} ${styles.panel}`}
        style={{ positionAnchor: anchorName }}
        onToggle={(event) => follow(event.newState === 'open')}
      >
        {isOpen && <QueueHistory onClose={() => panel.current?.hidePopover()} />}
      </div>
    </div>
  );
}

/** Nothing may be left to cancel when the button is pressed twice quickly. */
const cancelWaiting = () => {
  // Asks the store for its present state, because the deferred list may still show the button
  // after the first press. Without this check a second press would cancel and announce it again.
  if (generationQueue.store.getState().jobs.some(isLive)) {
    generationQueue.cancelQueue();
    speak('The queue is cancelled');
  }
};

/**
 * Its effects start with each opening and end with each closing, because the popover mounts it
 * only while open. onClose just has to hide the popover; the toggle event that follows updates the
 * state.
 */
export function QueueHistory({ onClose }: { onClose(): void }) {
  // Updating this list is deferred: after cancelling a thousand jobs it takes a while, and the window
  // must not wait.
  const queue = useDeferredValue(useStore(generationQueue.store));
  // This array is handed to JobList as it is. A copy made here would be a new object at each
  // render and would defeat the memo there.
  const { jobs } = queue;
  // Ties the text about the request to the Generate button, so that it is read out with the
  // button.
  const costId = useId();
  // The function that watchTabToCanvas returns is the cleanup. The panel passes a new onClose at
  // each of its renders, so the watch is then removed and set up again.
  useEffect(() => watchTabToCanvas(onClose), [onClose]);
  const waiting = jobs.filter(isLive).length;
  /** The jobs that wait until somebody presses Generate. */
  const held = jobs.filter((job) => job.held && isLive(job));
  // Runs are counted by distinct runId: four jobs with the ids a, a, b and b count as two. The
  // held jobs are a subset of the live ones, so the footer is present whenever there is something
  // to generate.
  return (
    <section className={styles.history} aria-label="Generation Queue">
      <header className={styles.header}>
        <h2>Generation Queue</h2>
        <span className={styles.runs}>
          {countWithNoun(new Set(jobs.map(({ runId }) => runId)).size, 'Run')}
          {waiting > 0 && ` · ${waiting} to go`}
        </span>
        <IconButton label="Close queue history" testId="queue-close-button" onClick={onClose}>
          <X size={15} />
        </IconButton>
      </header>
      {jobs.length === 0 ? (
        <p className={styles.empty} data-testid="queue-history-empty">
          Queue history is empty.
        </p>
      ) : (
        <>
          <ProgressLine {...getProgress(queue)} />
          <JobList jobs={jobs} />
        </>
      )}
      <WaitingElsewhere />
      {waiting > 0 && (
        <footer className={styles.footer}>
          {held.length > 0 && (
            <>
              <p id={costId}>{describeRequest(held.map(({ nodeId }) => nodeId))}</p>
              <Button
                testId="queue-generate-button"
                look="primary"
                aria-describedby={costId}
                onClick={() => generateNodes(held.map(({ nodeId }) => nodeId))}
              >
                {held.length > 1 ? `Generate all ${held.length}` : 'Generate'}
              </Button>
            </>
          )}
          {jobs.some(({ status }) => status === 'running') && (
            <p>What is already being made may still be charged. Its results then wait here.</p>
          )}
          <Button
            testId="queue-cancel-button"
            onClick={({ currentTarget }) => {
              // This button disappears, so the one that closes the list gets the focus.
              currentTarget.closest('section')?.querySelector('button')?.focus();
              cancelWaiting();
            }}
          >
            Cancel queue
          </Button>
        </footer>
      )}
    </section>
  );
}

/** It renders only when the deferred jobs change, not at each change of the queue. */
const JobList = memo(function JobList({ jobs }: { jobs: readonly QueueJob[] }) {
  // Both parts are sorted with the newest first. The divider appears only if neither is empty,
  // since it would have nothing to separate otherwise.
  const { current, read } = sortHistory(jobs);
  // The ref is a function outside the component, so it stays the same between renders and React
  // calls it only when the list appears, and with null when it goes. An inline function would run
  // at each render and pull the list back while the person scrolls.
  return (
    <ul className={styles.list} data-testid="queue-history-list" ref={showRunning}>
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
  );
});

/** Scrolls to the running job, since all waiting ones are listed above it. */
const showRunning = (list: HTMLElement | null) =>
  list?.querySelector('[data-status="running"]')?.scrollIntoView({ block: 'center' });

/** The queues of other projects, which are paused until those are opened. */
function WaitingElsewhere() {
  const [queues, setQueues] = useState<readonly WaitingQueue[]>([]);
  useEffect(() => {
    // Asked once per mounting, so the lines show what was waiting when the list was opened. Until
    // the answer arrives the array is empty and nothing is drawn.
    findWaitingElsewhere().then(setQueues);
  }, []);
  return queues.map((queue) => (
    <p key={queue.workflowId} className={styles.elsewhere} data-testid="queue-elsewhere">
      {describeWaiting(queue)}
    </p>
  ));
}

/**
 * The bar's width keeps the fraction, while the spoken value is rounded: 1 of 3 gives a width of
 * about 33.33% and the value 33. The clamp keeps both from 0 to 100, which is the default range of
 * a progressbar.
 */
function ProgressLine({ current, total }: { current: number; total: number }) {
  const percent = clamp((current / total) * 100, 0, 100);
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
