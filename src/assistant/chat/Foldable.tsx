import { ChevronDown, ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import styles from './foldable.module.css';

interface FoldableProps {
  /** On the left of the title. */
  icon?: ReactNode;
  title: ReactNode;
  /** On the right. */
  note?: ReactNode;
  /** Where the sign stands that there is more. */
  chevron?: 'left' | 'right';
  defaultOpen?: boolean;
  /** Without this there is nothing inside to show. */
  expandable?: boolean;
  isBright?: boolean;
  children?: ReactNode;
}

/** A line that unfolds. */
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
          {chevron === 'left' && sign}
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
