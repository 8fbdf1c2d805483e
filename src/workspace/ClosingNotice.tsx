import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { countWithNoun } from '../../shared/count.ts';
import type { ClosingEvent } from '../../shared/page-bridge.ts';
import { isImageLikeNode } from '../../shared/workflow-node.ts';
import { canvas } from '../document/store.ts';
import { generationQueue } from '../queue/index.ts';
import type { QueueState } from '../queue/queue-job.ts';
import { Button } from '../ui/button.tsx';
import { InTopWindow } from '../ui/open-windows.ts';
import { useSpokenNews } from '../ui/spoken-news.tsx';
import styles from './standing-notices.module.css';
import './report-unsaved-changes.ts';

/**
 * Tells that the window is about to close and what it still waits for, with a button to keep it open.
 */
export function ClosingNotice() {
  const [waitsFor, setWaitsFor] = useState<ClosingEvent['waitsFor']>();
  useEffect(() => window.morlavex?.onClosing((event) => setWaitsFor(event.waitsFor)), []);
  const next = useStore(generationQueue.store, countWaitingPictures);
  const heading = waitsFor && describe(waitsFor, next);
  useSpokenNews(heading);
  if (!waitsFor) return null;
  const notice = (
    <div className={styles.notice} data-testid="closing-notice">
      <p>
        <strong>{heading}</strong>
      </p>
      <Button
        testId="closing-keep-open"
        look="primary"
        // The person has just answered a question about closing. By Tab, it would be far away.
        autoFocus
        onClick={() => window.morlavex?.keepOpen()}
      >
        Keep open
      </Button>
    </div>
  );
  return (
    <InTopWindow>
      {(isInWindow) => (isInWindow ? <div className={styles.notices}>{notice}</div> : notice)}
    </InTopWindow>
  );
}

function describe(
  { generations, isWritingFiles, isSaving }: NonNullable<ClosingEvent['waitsFor']>,
  next: number,
) {
  const pictures = generations > 0 ? generations + next : 0;
  const conditions = [
    pictures > 0 && `${countWithNoun(pictures, 'generation is', 'generations are')} done`,
    isWritingFiles && 'your files are saved',
    isSaving && 'your latest changes are saved',
  ].filter(Boolean);
  return conditions.length > 0 ? `Closes when ${conditions.join(' and ')}` : 'Closes in a moment';
}

/**
 * The number of queued images, which are still generated before the window closes. Queued clips go on
 * after it.
 */
const countWaitingPictures = ({ jobs }: QueueState) =>
  jobs.filter(({ status, held, nodeId }) => {
    const node = canvas.getNode(nodeId);
    return status === 'queued' && !held && node && isImageLikeNode(node);
  }).length;
