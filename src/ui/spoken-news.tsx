import { useEffect, useState } from 'react';
import { createAccountStore } from '../backend/kept-for-account.ts';
import { InTopWindow } from './open-windows.ts';
import unseen from './unseen.module.css';

interface News {
  id: number;
  words: string;
  saidAt: number;
}

/** A screen reader that is interrupted earlier has not said enough to be understood. */
const HEARD_MS = 500;
/** Screen readers follow only changes of an element that they know already. */
const UNKNOWN_MS = 100;

/** Later, whoever reads through the window doesn't come across old news. */
const KEPT_MS = 10_000;

const useNews = createAccountStore<{ news: readonly News[] }>(() => ({ news: [] }));

/**
 * Tells people who use a screen reader what others see. It leaves the focus where it is. What is told
 * from two places at the same moment is said once.
 */
export function speak(words: string) {
  const saidAt = performance.now();
  const { news } = useNews.getState();
  const recent = news.filter((earlier) => saidAt - earlier.saidAt < HEARD_MS);
  if (recent.some((earlier) => earlier.words === words)) return;
  const id = (news.at(-1)?.id ?? 0) + 1;
  useNews.setState({ news: [...recent, { id, words, saidAt }] });
  setTimeout(
    () => useNews.setState((state) => ({ news: state.news.filter((old) => old.id !== id) })),
    KEPT_MS,
  );
}

/** Speaks the words when they appear and when they change. */
export function useSpokenNews(words: string | undefined) {
  useEffect(() => {
    if (words) speak(words);
  }, [words]);
}

export const SpokenNews = () => <InTopWindow>{() => <Region />}</InTopWindow>;

/** Says what is new, and what was said just before another window came to the top. */
function Region() {
  const news = useNews((state) => state.news);
  const [since] = useState(() => performance.now() - HEARD_MS);
  const [isKnown, setKnown] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setKnown(true), UNKNOWN_MS);
    return () => clearTimeout(timer);
  }, []);
  const told = isKnown ? news.filter(({ saidAt }) => saidAt > since) : [];
  return (
    <div
      role="status"
      aria-atomic={false}
      className={unseen.unseen}
      // At its place in the text, below everything else, it would make the window scroll.
      style={{ top: 0 }}
      data-testid="spoken-news"
    >
      {told.map(({ id, words }) => (
        <p key={id}>{words}</p>
      ))}
    </div>
  );
}
