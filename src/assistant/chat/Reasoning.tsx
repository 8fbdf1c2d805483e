import { Brain } from 'lucide-react';
import { Foldable } from './Foldable.tsx';
import styles from './reasoning.module.css';

/** What the model thought before it answered. */
export const Reasoning = ({
  text,
  title = 'Reasoning',
  isStreaming = false,
  defaultOpen = false,
}: {
  text: string;
  title?: string;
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
    <p className={styles.text}>{text.trim()}</p>
  </Foldable>
);
