/*
 * Lists the release notes and lets the user check for an update and restart into it. The state of
 * the updater comes from a shared store that is read when the tab opens, and the tab, the releases
 * and the controls each subscribe to it. Which release is unfolded is kept in a separate store
 * with a single version, so at most one version is open at a time. The controls belong to the
 * first release in the list.
 */
import { ChevronDown } from 'lucide-react';
import { useEffect, useId } from 'react';
import { clamp } from '../../../../shared/clamp.ts';
import { createWindowStore } from '../../../backend/kept-for-account.ts';
import { checkForUpdates, readUpdaterState, useUpdater } from '../../../backend/updater.ts';
import { Button } from '../../../ui/button.tsx';
import bars from '../../../ui/progress.module.css';
import { restart } from '../../../workflow/restart.ts';
import { closeSettings } from '../open-state.ts';
import settings from '../settings.module.css';
import { formatReleaseDate, RELEASE_NOTES, type ReleaseNotesEntry } from './release-notes.ts';
import styles from './updates.module.css';

/** The version whose notes are open. It is kept while the settings are closed. */
const useExpanded = createWindowStore(() => ({ version: RELEASE_NOTES[0]?.version }));

/** The release notes, and the button that checks for updates. */
export function UpdatesTab() {
  // The message is left out while downloading, since the controls show the progress there, and
  // also when updates are disabled. An error message gets the colour for trouble.
  const { currentVersion, status, message, checkedAt } = useUpdater();
  useEffect(() => {
    // Runs once each time the tab is mounted, so reopening the tab reads the state again.
    readUpdaterState();
  }, []);
  return (
    <div className={styles.panel}>
      <p role="status" className={settings.dim} data-testid="updater-state">
        v{currentVersion}
        {message && !['disabled', 'downloading'].includes(status) && (
          <span className={status === 'error' ? settings.trouble : undefined}> · {message}</span>
        )}
        {checkedAt && ` · Last checked ${new Date(checkedAt).toLocaleString()}`}
      </p>
      {RELEASE_NOTES.map((entry, index) => (
        <Release key={entry.version} entry={entry} isLatest={index === 0} />
      ))}
    </div>
  );
}

/**
 * Draws one release with a heading that folds its notes. Clicking an open release stores
 * undefined, which matches no version and so leaves all of them closed.
 */
function Release({ entry, isLatest }: { entry: ReleaseNotesEntry; isLatest: boolean }) {
  const { version, date, groups } = entry;
  // The selector returns a boolean, so opening another release renders again only the two whose
  // answer changes.
  const isExpanded = useExpanded((expanded) => expanded.version === version);
  // A downloaded version marks only the latest release as "Ready", though each release reads this
  // value.
  const isReady = useUpdater(({ downloadedVersion }) => downloadedVersion !== null);
  // Ties the heading button to its notes for assistive technology. The notes are hidden rather
  // than removed when folded, so the id refers to an existing element.
  const notesId = useId();
  return (
    <section className={styles.release} aria-label={`Version ${version}`}>
      <h3>
        <button
          type="button"
          className={styles.head}
          aria-expanded={isExpanded}
          aria-controls={notesId}
          data-testid="release"
          onClick={() => useExpanded.setState({ version: isExpanded ? undefined : version })}
        >
          <b>v{version}</b>
          {isLatest && <span className={styles.pill}>Latest</span>}
          {isLatest && isReady && <span className={styles.pill}>Ready</span>}
          <span className={settings.dim}>{formatReleaseDate(date)}</span>
          <ChevronDown size={14} aria-hidden />
        </button>
      </h3>
      <div id={notesId} hidden={!isExpanded}>
        {groups.map(({ heading, items }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the notes never change
          <div key={index}>
            {heading && <h4>{heading}</h4>}
            <ul>
              {items.map((item) => (
                <li key={item}>{item}</li>
              ))}
            </ul>
          </div>
        ))}
      </div>
      {isLatest && <UpdaterControls />}
    </section>
  );
}

/**
 * A new check can't be started while updates are disabled or while a check or a download is
 * running. Restarting depends only on a downloaded version, whatever the status is.
 */
function UpdaterControls() {
  const { enabled, status, progress, downloadedVersion } = useUpdater();
  // Keeps the bar and the text within 0 to 100; a progress of 104, for example, is shown as 100%.
  const percent = clamp(progress, 0, 100);
  return (
    <div className={styles.controls}>
      {status === 'downloading' && (
        <>
          <progress className={bars.progress} max={100} value={percent} aria-label="Download" />
          <p>Downloading · {Math.round(percent)}%</p>
        </>
      )}
      <Button
        testId="check-for-updates"
        disabled={!enabled || status === 'downloading' || status === 'checking'}
        onClick={checkForUpdates}
      >
        {status === 'checking' ? 'Checking…' : 'Check for Updates'}
      </Button>
      <Button
        testId="restart-to-update"
        look="primary"
        disabled={downloadedVersion === null}
        onClick={() => {
          // The settings are closed before the restart is requested, so the window is already
          // marked as closed when the restart begins.
          closeSettings();
          restart({ installDownloadedUpdate: true });
        }}
      >
        Restart to Update
      </Button>
    </div>
  );
}
