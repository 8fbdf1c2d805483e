import { Brain } from 'lucide-react';
import { Foldable } from './Foldable.tsx';
import { Newest } from './Newest.tsx';
import styles from './reasoning.module.css';

/** More than fits into a few lines. */
const isLongText = (text: string) => text.length > 200 || text.split('\n').length > 5;

/** What the model thought before it answered. While it thinks, its last words are enough. */
export const Reasoning = ({
  text,
  title = 'Reasoning',
  isLive = false,
  isStreaming = false,
  defaultOpen = false,
}: {
  text: string;
  title?: string;
  isLive?: boolean;
  isStreaming?: boolean;
  defaultOpen?: boolean;
}) => (
  <Foldable
    icon={<Brain size={14} aria-hidden />}
    title={title}
    chevron="left"
    defaultOpen={defaultOpen}
    isBright={isStreaming}
  >
    <Newest isLong={isLive && isLongText(text)} what="thoughts">
      <p className={styles.text}>{text.trim()}</p>
    </Newest>
  </Foldable>
);
