import { ChevronDown, ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import styles from './foldable.module.css';

interface FoldableProps {
  /** Shown on the left of the title. */
  icon?: ReactNode;
  title: ReactNode;
  /** Shown at the right end of the line. */
  note?: ReactNode;
  /** The side of the title on which the arrow stands. */
  chevron?: 'left' | 'right';
  defaultOpen?: boolean;
  /** Without this there is no content to unfold, and no arrow. */
  expandable?: boolean;
  isBright?: boolean;
  children?: ReactNode;
}

/** A line that shows or hides its content. */
export function Foldable({
  icon,
  title,
  note,
  chevron = 'right',
  defaultOpen = false,
  expandable = true,
  isBright = false,
  children,
}: FoldableProps) {
  const [isOpen, setOpen] = useState(expandable && defaultOpen);
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  const sign = <Chevron size={14} aria-hidden className={styles.chevron} />;
  const face = (
    <>
      {icon && <span className={styles.icon}>{icon}</span>}
      <span className={styles.title}>{title}</span>
      {note && <span className={styles.note}>{note}</span>}
    </>
  );
  return (
    <div className={styles.foldable} data-bright={isBright || undefined}>
      {expandable ? (
        <button
          type="button"
          className={styles.head}
          aria-expanded={isOpen}
          data-testid="agent-foldable"
          onClick={() => setOpen(!isOpen)}
        >
          {chevron === 'left' && <span className={styles.icon}>{sign}</span>}
          {face}
          {chevron === 'right' && sign}
        </button>
      ) : (
        <div className={styles.head}>{face}</div>
      )}
      {isOpen && <div className={styles.inside}>{children}</div>}
    </div>
  );
}
