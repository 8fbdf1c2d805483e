import { CircleAlert, X } from 'lucide-react';
import { useEffect } from 'react';
import { create } from 'zustand';
import styles from './alerts.module.css';
import { useLingering } from './use-lingering.ts';

interface Alert {
  text: string;
}

const useAlert = create<{ alert?: Alert }>(() => ({}));

/** Says what could not be done, without standing in anybody's way. */
export const showAlert = (text: string) => useAlert.setState({ alert: { text } });

const dismiss = () => useAlert.setState({ alert: undefined });

const SHOWN_MS = 8000;

export function Alerts() {
  const { alert } = useAlert();
  const { shown, isLeaving } = useLingering(alert);
  useEffect(() => {
    if (!alert) return;
    const timer = setTimeout(dismiss, SHOWN_MS);
    return () => clearTimeout(timer);
  }, [alert]);
  if (!shown) return null;
  return (
    <div
      className={styles.alert}
      role="alert"
      data-testid="alert"
      data-leaving={isLeaving || undefined}
      inert={isLeaving}
    >
      <CircleAlert size={16} aria-hidden />
      <span>{shown.text}</span>
      <button type="button" aria-label="Close" data-testid="alert-close" onClick={dismiss}>
        <X size={14} />
      </button>
    </div>
  );
}
