/*
 * Shows why the last save failed and offers the ways out of it. The trouble comes from the
 * project's state: a conflict with another version leads to `resolveConflict`, while other
 * failures lead to another `save`. The same words are drawn and spoken, and the notice goes when
 * the state has no trouble any more.
 */
import { useEffect } from 'react';
import { showAlert } from '../ui/alerts.tsx';
import { Button } from '../ui/button.tsx';
import { isModalOpen } from '../ui/key-target.ts';
import { Spinner } from '../ui/spinner.tsx';
import { speak } from '../ui/spoken-news.tsx';
import { project, useProject } from '../workflow/index.ts';
import styles from './standing-notices.module.css';

const KEPT = 'Your changes are kept on this computer.';
const NOT_KEPT = 'Leave this window open until it works: your latest changes are only here.';

/** Tells that the canvas could not be saved, with buttons for what to do. */
export function SaveTrouble() {
  const trouble = useProject((state) => state.trouble);
  const isKept = useProject((state) => state.isKept);
  const isSaving = useProject((state) => state.isSaving);
  // A conflict gets other buttons than a retry, since here the person has to choose between two
  // versions.
  const isConflict = trouble?.kind === 'changed-elsewhere';
  const heading = isConflict
    ? 'This project was changed elsewhere.'
    : 'Your canvas could not be saved.';
  // The message of the failure is followed by whether the changes are kept outside this window,
  // which tells the person if it may be closed.
  const text = isConflict
    ? 'Keep yours as a copy if you have changed anything here since.'
    : `${trouble?.message} ${isKept ? KEPT : NOT_KEPT}`;
  // Undefined without trouble, so the unfinished sentence that `text` holds in that case is
  // neither spoken nor shown.
  const words = trouble && `${heading} ${text}`;
  // The effect depends on the finished sentence, not on the trouble object. A new object with the
  // same words isn't told again, but a change of `isKept` is, because it changes the advice.
  useEffect(() => {
    if (!words) return;
    // An open window covers this notice, which is still there when that has closed.
    const tell = isModalOpen() ? showAlert : speak;
    tell(words);
  }, [words]);
  if (!trouble) return null;
  return (
    <div className={styles.notice} data-testid="save-trouble">
      <p>
        <strong>{heading}</strong>
        {text}
      </p>
      {isConflict ? (
        <>
          <Button testId="save-trouble-reload" onClick={() => project.resolveConflict('reload')}>
            Open that version
          </Button>
          <Button
            testId="save-trouble-copy"
            look="primary"
            onClick={() => project.resolveConflict('copy')}
          >
            Keep mine as a copy
          </Button>
        </>
      ) : (
        <Button
          testId="save-trouble-retry"
          look="primary"
          icon={isSaving && <Spinner size={13} />}
          disabled={isSaving}
          // After another failure the notice looks as before.
          onClick={async () => speak((await project.save()) ? 'Saved' : heading)}
        >
          Try again
        </Button>
      )}
    </div>
  );
}
