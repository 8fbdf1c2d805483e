/*
 * Shows the state of the backend as a status with a word, both looked up by that state, and offers
 * another try only while it isn't running.
 */
import { type BackendState, useBackendState } from '../backend/use-backend-state.ts';
import { Button } from '../ui/button.tsx';
import { Status } from '../ui/status.tsx';
import styles from './backend-status.module.css';

/**
 * The Record type demands an entry for each state, so the lookup below always finds a pair.
 */
const WORDS: Record<BackendState, ['done' | 'waiting' | 'failed', string]> = {
  starting: ['waiting', 'Starting'],
  ready: ['done', 'Ready'],
  'not-running': ['failed', 'Not running'],
};

export function BackendStatus() {
  const { state, tryAgain } = useBackendState();
  const [kind, words] = WORDS[state];
  return (
    <div className={styles.backend}>
      <Status kind={kind} testId="backend-status">
        {words}
      </Status>
      {state === 'not-running' && (
        <Button testId="backend-try-again" look="quiet" onClick={tryAgain}>
          Try again
        </Button>
      )}
    </div>
  );
}
