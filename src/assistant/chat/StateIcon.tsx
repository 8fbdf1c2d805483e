import { Check, Circle, Hand, LoaderCircle, X } from 'lucide-react';
import type { ToolCardStatus } from '../trace/tool-cards.ts';
import styles from './state-icon.module.css';

const icons = {
  approval: Hand,
  completed: Check,
  error: X,
  pending: Circle,
  running: LoaderCircle,
};

export function StateIcon({ state }: { state: ToolCardStatus }) {
  const Icon = icons[state] ?? Circle;
  return <Icon size={13} aria-hidden className={styles.icon} data-state={state} />;
}
