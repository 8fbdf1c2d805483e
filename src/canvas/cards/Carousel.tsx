import { ChevronLeft, ChevronRight } from 'lucide-react';
import styles from './image-content.module.css';

interface CarouselProps {
  what: 'image' | 'video';
  index: number;
  count: number;
  onShow(index: number): void;
}

/** The way through several results. */
export function Carousel({ what, index, count, onShow }: CarouselProps) {
  const steps = [
    { title: `Previous ${what}`, step: -1, Icon: ChevronLeft },
    { title: `Next ${what}`, step: 1, Icon: ChevronRight },
  ];
  return (
    <div className={styles.carousel}>
      {steps.map(({ title, step, Icon }) => (
        <button
          key={title}
          type="button"
          title={title}
          aria-label={title}
          onPointerDown={(event) => event.stopPropagation()}
          onClick={() => onShow((index + step + count) % count)}
        >
          <Icon size={16} />
        </button>
      ))}
      <output data-testid="node-result-counter">
        {index + 1} / {count}
      </output>
    </div>
  );
}
