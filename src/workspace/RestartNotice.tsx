import { useEffect } from 'react';
import { createPortal } from 'react-dom';
import { create } from 'zustand';
import { Button } from '../ui/button.tsx';
import { Mark } from '../ui/mark.tsx';
import { project } from '../workflow/index.ts';
import styles from './standing-notices.module.css';
import { startWebUpdateWatcher } from './web-update.ts';

/** Time for the loading screen to be seen before the page goes. */
const SHOWN_FOR_MS = 180;

const REASONS = {
  wanted: { heading: 'Reload Morlavex?', text: 'Reload when you are ready.' },
  'newer-build': {
    heading: 'New Morlavex update is ready',
    text: 'Reload to use the latest version.',
  },
};

const useRestart = create<{ stage?: keyof typeof REASONS | 'under-way' }>(() => ({}));

/** Loads the window anew once the person agrees. What is written is kept. */
export const offerRestart = () => useRestart.setState({ stage: 'wanted' });
const putOff = () => useRestart.setState({ stage: undefined });

async function restart() {
  useRestart.setState({ stage: 'under-way' });
  // A browser drops what is on its way when the page goes.
  if (!window.morlavex) await project.bringToSafety();
  setTimeout(() => location.reload(), SHOWN_FOR_MS);
}

const watchForNewerBuild = () =>
  startWebUpdateWatcher({
    onUpdateAvailable: () => useRestart.setState({ stage: 'newer-build' }),
  });

export function RestartNotice() {
  const { stage } = useRestart();
  useEffect(watchForNewerBuild, []);
  if (stage === 'under-way') return <LoadingScreen />;
  if (!stage) return null;
  const { heading, text } = REASONS[stage];
  const isAsked = stage === 'wanted';
  return (
    <div
      className={styles.notice}
      {...(isAsked ? { role: 'alertdialog', 'aria-label': heading } : { role: 'status' })}
      data-testid="restart-notice"
    >
      <p>
        <strong>{heading}</strong>
        {text}
      </p>
      <Button testId="restart-later" look="quiet" onClick={putOff}>
        Later
      </Button>
      <Button testId="restart-now" look="primary" autoFocus={isAsked} onClick={restart}>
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
