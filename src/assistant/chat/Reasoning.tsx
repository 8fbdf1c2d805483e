import { Brain } from 'lucide-react';
import { Foldable } from './Foldable.tsx';
import { NewestLines } from './NewestLines.tsx';
import styles from './reasoning.module.css';

/** Whether the text needs more than a few lines. */
const isLongText = (text: string) => text.length > 200 || text.split('\n').length > 5;

/** The model's thoughts before its answer. While it thinks, only the last lines are shown. */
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
    <NewestLines isLong={isLive && isLongText(text)} what="thoughts">
      <p className={styles.text} dir="auto">
        {text.trim()}
      </p>
    </NewestLines>
  </Foldable>
);
