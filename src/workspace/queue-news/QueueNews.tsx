/*
 * Compares the queue's jobs before and after each change, gathers those that ended and speaks them
 * as one message.
 */
import { useEffect } from 'react';
import { generationQueue } from '../../queue/index.ts';
import type { QueueJob } from '../../queue/queue-job.ts';
import { speak } from '../../ui/spoken-news.tsx';
import { describeNews, findEnded } from './describe-news.ts';
import { LateResults } from './LateResults.tsx';

/** Generations that end within this time are announced together. */
const GATHERING_MS = 1000;

/** Tells screen readers which generations have finished or failed. */
export function QueueNews() {
  useEffect(() => {
    let ended: QueueJob[] = [];
    let timer: ReturnType<typeof setTimeout> | undefined;
    const tell = () => {
      speak(describeNews(ended));
      ended = [];
      timer = undefined;
    };
    const unsubscribe = generationQueue.store.subscribe(({ jobs }, before) => {
      if (jobs === before.jobs) return;
      // Collected across changes until the timer fires, so none is lost in between.
      ended.push(...findEnded(jobs, before.jobs));
      // A running timer is kept, not restarted, so steady news can't postpone the message.
      if (ended.length > 0) timer ??= setTimeout(tell, GATHERING_MS);
    });
    return () => {
      // Drops news not yet spoken.
      clearTimeout(timer);
      unsubscribe();
    };
  }, []);
  return <LateResults />;
}
