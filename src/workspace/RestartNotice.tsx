import { createPortal } from 'react-dom';
import { create } from 'zustand';
import { Button } from '../ui/button.tsx';
import { Mark } from '../ui/mark.tsx';
import styles from './standing-notices.module.css';

/** Time for the loading screen to be seen before the page goes. */
const SHOWN_FOR_MS = 180;

const useRestart = create<{ stage?: 'offered' | 'under-way' }>(() => ({}));

/** Loads the window anew once the person agrees. What is written is kept. */
export const offerRestart = () => useRestart.setState({ stage: 'offered' });
const putOff = () => useRestart.setState({ stage: undefined });

function restart() {
  useRestart.setState({ stage: 'under-way' });
  setTimeout(() => location.reload(), SHOWN_FOR_MS);
}

export function RestartNotice() {
  const { stage } = useRestart();
  if (stage === 'under-way') return <LoadingScreen />;
  if (!stage) return null;
  return (
    <div
      className={styles.notice}
      role="alertdialog"
      aria-label="Reload Morlavex?"
      data-testid="restart-notice"
    >
      <p>
        <strong>Reload Morlavex?</strong>
        Reload when you are ready.
      </p>
      <Button testId="restart-later" look="quiet" onClick={putOff}>
        Later
      </Button>
      <Button testId="restart-now" look="primary" autoFocus onClick={restart}>
        Reload
      </Button>
    </div>
  );
}

const LoadingScreen = () =>
  createPortal(
    <div className={styles.loading} role="status" data-testid="loading-screen">
      <Mark size={44} />
      Morlavex is loading shortly
    </div>,
    document.body,
  );
