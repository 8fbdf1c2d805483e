import type { ReactNode } from 'react';
import { wantsLessMotion } from '../../ui/less-motion.ts';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import styles from './effect-choice.module.css';

interface EffectChoiceProps {
  testId: string;
  name: string;
  /** The name with the value, for screen readers. */
  label: string;
  isSelected: boolean;
  disabled: boolean;
  children: ReactNode;
  onSelect(): void;
}

export const EffectChoice = ({
  testId,
  name,
  label,
  isSelected,
  disabled,
  children,
  onSelect,
}: EffectChoiceProps) => (
  <Tooltip label={name}>
    <button
      type="button"
      className={styles.choice}
      data-testid={testId}
      aria-label={label}
      aria-pressed={isSelected}
      tabIndex={isSelected ? 0 : -1}
      disabled={disabled}
      onClick={({ currentTarget }) => {
        // Scrolls only as far as needed, so that the pressed choice stays under the pointer.
        currentTarget.scrollIntoView({
          inline: 'nearest',
          block: 'nearest',
          behavior: wantsLessMotion() ? 'instant' : 'smooth',
        });
        onSelect();
      }}
    >
      {children}
    </button>
  </Tooltip>
);
