import { CircleAlert, Info, X } from 'lucide-react';
import { useEffect } from 'react';
import { createAccountStore } from '../backend/kept-for-account.ts';
import styles from './alerts.module.css';
import { FloatingNotice } from './floating-notice.tsx';
import { IconButton } from './icon-button.tsx';

interface Alert {
  text: string;
  role: 'alert' | 'status';
}

const useAlert = createAccountStore<{ alert?: Alert }>(() => ({}));

/** Shows what has failed, in a notice at the edge of the window. */
export const showAlert = (text: string) => useAlert.setState({ alert: { text, role: 'alert' } });

/** Shows a notice about something that is no error. Returns the function that removes it. */
export function showNote(text: string) {
  const alert: Alert = { text, role: 'status' };
  useAlert.setState({ alert });
  return () => {
    if (useAlert.getState().alert === alert) dismiss();
  };
}

const dismiss = () => useAlert.setState({ alert: undefined });

const SHOWN_MS = 8000;

export function Alerts() {
  const { alert } = useAlert();
  useEffect(() => {
    if (!alert) return;
    const timer = setTimeout(dismiss, SHOWN_MS);
    return () => clearTimeout(timer);
  }, [alert]);
  return (
    <FloatingNotice
      about={alert}
      role={alert?.role ?? 'status'}
      testId="alert"
      className={styles.alert}
    >
      {({ text, role }) => (
        <>
          {role === 'alert' ? (
            <CircleAlert size={16} className={styles.trouble} aria-hidden />
          ) : (
            <Info size={16} aria-hidden />
          )}
          <span>{text}</span>
          <IconButton label="Close" testId="alert-close" onClick={dismiss}>
            <X size={14} />
          </IconButton>
        </>
      )}
    </FloatingNotice>
  );
}
