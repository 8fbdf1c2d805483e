import type { ReactNode } from 'react';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import styles from './controls.module.css';

interface ToggleProps {
  testId: string;
  label: string;
  title?: string;
  isOn: boolean;
  onChange(isOn: boolean): void;
  children: ReactNode;
}

export const Toggle = ({ testId, label, title = label, isOn, onChange, children }: ToggleProps) => (
  <Tooltip label={title}>
    <button
      type="button"
      className={styles.toggle}
      aria-label={label}
      aria-pressed={isOn}
      data-testid={testId}
      onClick={() => onChange(!isOn)}
    >
      {children}
    </button>
  </Tooltip>
);
