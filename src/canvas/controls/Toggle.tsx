import type { ReactNode } from 'react';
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
  <button
    type="button"
    className={styles.toggle}
    aria-label={label}
    title={title}
    aria-pressed={isOn}
    data-testid={testId}
    onClick={() => onChange(!isOn)}
  >
    {children}
  </button>
);
