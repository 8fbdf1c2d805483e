/*
 * Draws the icon for a tool's state and repeats the state in `data-state`; `skipped` and `stopped`
 * share one icon.
 */
import { Check, Circle, Hand, LoaderCircle, Minus, X } from 'lucide-react';
import type { ToolCardStatus } from '../../../shared/agent/agent-tool-presentation.ts';
import styles from './state-icon.module.css';

const icons = {
  approval: Hand,
  completed: Check,
  skipped: Minus,
  stopped: Minus,
  error: X,
  pending: Circle,
  running: LoaderCircle,
};

export function StateIcon({ state }: { state: ToolCardStatus }) {
  // A state without an entry gets the same circle as `pending`.
  const Icon = icons[state] ?? Circle;
  return <Icon size={13} aria-hidden className={styles.icon} data-state={state} />;
}
