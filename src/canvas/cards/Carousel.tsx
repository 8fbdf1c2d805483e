/*
 * Steps through a node's results in a ring. It holds no index of its own: a press works out the
 * next one from the props, hands it to `onShow` and speaks the new position. The parent must then
 * pass the new index back.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { IconButton } from '../../ui/icon-button.tsx';
import { speak } from '../../ui/spoken-news.tsx';
import styles from './carousel.module.css';

interface CarouselProps {
  what: 'image' | 'video';
  index: number;
  count: number;
  onShow(index: number): void;
}

/** The "previous" and "next" buttons of a node with several results, with their number. */
export function Carousel({ what, index, count, onShow }: CarouselProps) {
  const goBy = (step: number) => () => {
    // Adding `count` keeps the sum from going below zero: with 4 results, "previous" at index 0
    // gives (0 - 1 + 4) % 4 = 3, the last one. `count` must be at least 1.
    const next = (index + step + count) % count;
    onShow(next);
    speak(`Result ${next + 1} of ${count}`);
  };
  return (
    <div className={styles.carousel}>
      <div className={styles.steps}>
        <IconButton
          title={`Previous ${what}`}
          label={`Previous ${what}`}
          testId="node-result-previous"
          onClick={goBy(-1)}
        >
          <ChevronLeft size={16} />
        </IconButton>
        <span className={styles.counter} data-testid="node-result-counter">
          {index + 1} / {count}
        </span>
        <IconButton
          title={`Next ${what}`}
          label={`Next ${what}`}
          testId="node-result-next"
          onClick={goBy(1)}
        >
          <ChevronRight size={16} />
        </IconButton>
      </div>
    </div>
  );
}
