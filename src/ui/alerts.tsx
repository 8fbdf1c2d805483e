import { CircleAlert, Info, X } from 'lucide-react';
import { useEffect } from 'react';
import { messageOf } from '../../shared/failure.ts';
import { createAccountStore, watchAccount } from '../backend/kept-for-account.ts';
import styles from './alerts.module.css';
import { FloatingNotice } from './floating-notice.tsx';
import { IconButton } from './icon-button.tsx';
import { InTopWindow } from './open-windows.ts';
import { speak } from './spoken-news.tsx';

interface Alert {
  text: string;
  isTrouble: boolean;
}

const useAlert = createAccountStore<{ alert?: Alert }>(() => ({}));

/** Shows what has failed, in a notice at the edge of the window. */
export const showAlert = (text: string) => show({ text, isTrouble: true });

/** Shows a notice about something that is no error. Returns the function that removes it. */
export function showNote(text: string) {
  const alert = { text, isTrouble: false };
  show(alert);
  return () => {
    if (useAlert.getState().alert === alert) dismiss();
  };
}

/**
 * Shows how work has ended: the sentence that it returns, or why it has failed. For everything that takes
 * a while, because whoever has signed in meanwhile must not see it.
 */
export async function showOutcome(work: Promise<string | undefined> | Promise<void>) {
  const isSameAccount = watchAccount();
  try {
    const sentence = await work;
    if (sentence && isSameAccount()) showNote(sentence);
  } catch (error) {
    if (isSameAccount()) showAlert(messageOf(error));
  }
}

function show(alert: Alert) {
  useAlert.setState({ alert });
  speak(alert.text);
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
    <InTopWindow>
      {(isInWindow) => (
        <FloatingNotice
          about={alert}
          isOverWindow={isInWindow}
          testId="alert"
          className={styles.alert}
        >
          {({ text, isTrouble }) => (
            <>
              {isTrouble ? (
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
      )}
    </InTopWindow>
  );
}
