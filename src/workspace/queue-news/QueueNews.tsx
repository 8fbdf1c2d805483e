import { useEffect, useState } from 'react';
import { generationQueue } from '../../queue/index.ts';
import type { QueueJob } from '../../queue/queue-job.ts';
import { describeNews, findEnded } from './describe-news.ts';
import { LateResults } from './LateResults.tsx';
import styles from './queue-news.module.css';

/** Generations that end within this time are announced together. */
const GATHERING_MS = 1000;

/** Tells screen readers which generations have finished or failed. */
export function QueueNews() {
  const [news, setNews] = useState({ words: '', count: 0 });
  useEffect(() => {
    let ended: QueueJob[] = [];
    let timer: ReturnType<typeof setTimeout> | undefined;
    const tell = () => {
      const words = describeNews(ended);
      setNews(({ count }) => ({ words, count: count + 1 }));
      ended = [];
      timer = undefined;
    };
    const unsubscribe = generationQueue.store.subscribe(({ jobs }, before) => {
      if (jobs === before.jobs) return;
      ended.push(...findEnded(jobs, before.jobs));
      if (ended.length > 0) timer ??= setTimeout(tell, GATHERING_MS);
    });
    return () => {
      clearTimeout(timer);
      unsubscribe();
    };
  }, []);
  return (
    <>
      <LateResults />
      <p role="status" className={styles.news} data-testid="queue-news">
        {/* A new element is announced even if its text is the same. */}
        <span key={news.count}>{news.words}</span>
      </p>
    </>
  );
}
