/*
 * Shows the state of the backend from a single hook: its kind picks the look and the words, and
 * its reason goes to an alert. Trying again is offered only while the backend isn't running.
 */
import { useEffect } from 'react';
import { type BackendState, useBackendState } from '../../backend/use-backend-state.ts';
import { showAlert } from '../../ui/alerts.tsx';
import { Button } from '../../ui/button.tsx';
import { Status } from '../../ui/status.tsx';
import styles from './backend-status.module.css';

/**
 * The Record type makes the compiler refuse a kind without an entry here.
 */
const WORDS: Record<BackendState['kind'], ['done' | 'waiting' | 'failed', string]> = {
  starting: ['waiting', 'Starting'],
  ready: ['done', 'Ready'],
  'not-running': ['failed', 'Not running'],
};

export function BackendStatus() {
  const { kind, reason, tryAgain } = useBackendState();
  const [look, words] = WORDS[kind];
  useEffect(() => {
    if (reason) showAlert(reason);
  }, [reason]);
  return (
    <div className={styles.backend}>
      <Status kind={look} testId="backend-status">
        {words}
      </Status>
      {kind === 'not-running' && (
        <Button testId="backend-try-again" look="quiet" onClick={tryAgain}>
          Try again
        </Button>
      )}
    </div>
  );
}
