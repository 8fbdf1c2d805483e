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

/** The sentences of the notice that is shown. */
const useAlerts = createAccountStore<{ alerts: readonly Alert[] }>(() => ({ alerts: [] }));

/** Shows what has failed, in a notice at the edge of the window. */
export const showAlert = (text: string) => show({ text, isTrouble: true });

/** Shows a notice about something that is no error. Returns the function that removes it. */
export function showNote(text: string) {
  const note = { text, isTrouble: false };
  show(note);
  return () => {
    const { alerts } = useAlerts.getState();
    if (alerts.includes(note))
      useAlerts.setState({ alerts: alerts.filter((alert) => alert !== note) });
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

/** Nobody has read a notice after so short a time, so the next one stands below it, not in its place. */
const UNREAD_MS = 500;
/** How many notices stand below each other. All of ten failed files would cover the canvas. */
const MOST = 3;

let shownAt = Number.NEGATIVE_INFINITY;

function show(alert: Alert) {
  const now = performance.now();
  const { alerts } = useAlerts.getState();
  const unread = now - shownAt < UNREAD_MS ? alerts : [];
  shownAt = now;
  const others = unread.filter(({ text }) => text !== alert.text);
  useAlerts.setState({ alerts: [...others, alert].slice(-MOST) });
  speak(alert.text);
}

const dismiss = () => useAlerts.setState({ alerts: [] });

/** How long each sentence is shown. */
const SHOWN_MS = 8000;

export function Alerts() {
  const { alerts } = useAlerts();
  useEffect(() => {
    if (alerts.length === 0) return;
    const timer = setTimeout(dismiss, alerts.length * SHOWN_MS);
    return () => clearTimeout(timer);
  }, [alerts]);
  return (
    <InTopWindow>
      {(isInWindow) => (
        <FloatingNotice
          about={alerts.length > 0 ? alerts : undefined}
          isOverWindow={isInWindow}
          testId="alert"
          className={styles.alert}
        >
          {(shown) => (
            <>
              {shown.some(({ isTrouble }) => isTrouble) ? (
                <CircleAlert size={16} className={styles.trouble} aria-hidden />
              ) : (
                <Info size={16} aria-hidden />
              )}
              <div>
                {shown.map(({ text }) => (
                  <p key={text}>{text}</p>
                ))}
              </div>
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
