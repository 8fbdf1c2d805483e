/*
 * Offers a reload or a restart and shows a loading screen once it is under way. The effects turn
 * news from the web update watcher and the updater into calls of `offerRestart` and
 * `cancelRestart`, and the stage read through `useRestart` decides what is drawn. The buttons act
 * on that same shared state, so the notice keeps none of its own.
 */
import { useEffect } from 'react';
import { createPortal } from 'react-dom';
import { joinSentences } from '../../shared/failure-text.ts';
import { followUpdater, readUpdaterState, useUpdater } from '../backend/updater.ts';
import { showAlert } from '../ui/alerts.tsx';
import { Button } from '../ui/button.tsx';
import { Mark } from '../ui/mark.tsx';
import { useSpokenNews } from '../ui/spoken-news.tsx';
import {
  cancelRestart,
  offerRestart,
  putOffRestart,
  type RestartReason,
  restart,
  useRestart,
} from '../workflow/restart.ts';
import styles from './standing-notices.module.css';
import { startWebUpdateWatcher } from './web-update.ts';

/**
 * The version matters to a downloaded update alone: 2.1.0 adds " v2.1.0" to the heading, and
 * without a version the heading has no gap.
 */
const describe = (reason: RestartReason, version?: string) =>
  ({
    wanted: { heading: 'Reload Morlavex?', text: 'Reload when you are ready.', verb: 'Reload' },
    'newer-build': {
      heading: 'New Morlavex update is ready',
      text: 'Reload to use the latest version.',
      verb: 'Reload',
    },
    'downloaded-update': {
      heading: `Morlavex${version ? ` v${version}` : ''} is ready`,
      text: 'Restart to install the update.',
      verb: 'Restart Now',
    },
  })[reason];

const watchForNewerBuild = () =>
  startWebUpdateWatcher({ onUpdateAvailable: () => offerRestart('newer-build') });

/**
 * The early returns stand after the last hook, because React needs the same hooks in the same
 * order at each render.
 */
export function RestartNotice() {
  const { stage, version } = useRestart();
  const { status, downloadedVersion, message } = useUpdater();
  // Offered again after each check, also after a failed one.
  const isReady = downloadedVersion !== null && (status === 'downloaded' || status === 'error');
  useEffect(watchForNewerBuild, []);
  useEffect(() => {
    // The update may have been downloaded before this notice was there.
    readUpdaterState();
    return followUpdater();
  }, []);
  // Closing was cancelled or is being asked about, so the person goes on working and the loading screen
  // must go.
  useEffect(() => window.morlavex?.onClosing(() => void cancelRestart()), []);
  // An updater error is told here when `cancelRestart` answers that it ended something, so other
  // errors cause no alert. This effect stands before the one that offers the update: when both run
  // after the same render, the cancelling comes first and doesn't take back the new offer.
  useEffect(() => {
    if (status === 'error' && cancelRestart()) {
      showAlert(joinSentences("The update couldn't be installed.", message ?? ''));
    }
  }, [status, message]);
  // Runs when `isReady` or the version changes. A status other than 'downloaded' or 'error' in
  // between makes `isReady` false, so the offer is made once more when it turns true again.
  useEffect(() => {
    if (isReady) offerRestart('downloaded-update', downloadedVersion);
  }, [isReady, downloadedVersion]);
  const isAsked = stage === 'wanted';
  // The stage 'under-way' has no words in `describe` and gets the loading screen instead.
  const offer = stage && stage !== 'under-way' ? describe(stage, version) : undefined;
  // A question that the person has asked for gets the focus, and is read with it.
  useSpokenNews(isAsked ? undefined : offer && `${offer.heading}. ${offer.text}`);
  if (stage === 'under-way') return <LoadingScreen />;
  if (!offer) return null;
  const { heading, text, verb } = offer;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape comes from its buttons.
    <div
      className={styles.notice}
      {...(isAsked && { role: 'alertdialog', 'aria-label': heading, 'aria-description': text })}
      data-testid="restart-notice"
      onKeyDown={({ key }) => key === 'Escape' && putOffRestart()}
    >
      <p>
        <strong>{heading}</strong>
        {text}
      </p>
      <Button testId="restart-later" look="quiet" onClick={putOffRestart}>
        Later
      </Button>
      <Button
        testId="restart-now"
        look="primary"
        autoFocus={isAsked}
        onClick={() => restart({ installDownloadedUpdate: stage === 'downloaded-update' })}
      >
        {verb}
      </Button>
    </div>
  );
}

/**
 * The portal puts the screen directly into the body, outside the container of the notices and its
 * layout.
 */
const LoadingScreen = () =>
  createPortal(
    <div className={styles.loading} role="status" data-testid="loading-screen">
      <Mark size={44} />
      Morlavex is loading shortly
    </div>,
    document.body,
  );
