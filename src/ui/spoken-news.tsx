import { createAccountStore } from '../backend/kept-for-account.ts';
import unseen from './unseen.module.css';

const useNews = createAccountStore(() => ({ words: '', count: 0 }));

/** Tells people who use a screen reader what others see. It leaves the focus where it is. */
export const speak = (words: string) =>
  useNews.setState(({ count }) => ({ words, count: count + 1 }));

/** Always in the page: screen readers follow only changes of an element that they know. */
export function SpokenNews() {
  const { words, count } = useNews();
  return (
    <p role="status" className={unseen.unseen} data-testid="spoken-news">
      {/* A new element is announced even if its text is the same. */}
      <span key={count}>{words}</span>
    </p>
  );
}
