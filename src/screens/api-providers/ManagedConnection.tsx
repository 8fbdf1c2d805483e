/*
 * Shows the card for the models that come with the account: a status text and, unless they are
 * ready, a button to try again. The status comes from the session store through useManagedState,
 * and the component itself only remembers whether its own request is running.
 */
import { Check, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { session } from '../../session/index.ts';
import { Button } from '../../ui/button.tsx';
import { Mark } from '../../ui/mark.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import styles from './api-providers.module.css';
import { useManagedState } from './managed-state.ts';

/**
 * Has a text for each ManagedModelsState. A missing or unknown status of the session arrives here
 * as 'unavailable'.
 */
const WORDS = {
  ready: 'Included with your account. No API key needed.',
  provisioning: 'Preparing managed models…',
  repairing: 'Repairing managed access…',
  unavailable: 'Managed models are temporarily unavailable.',
};

export function ManagedConnection() {
  const state = useManagedState();
  const [isAsking, setAsking] = useState(false);
  // The result isn't read here, as the text changes with the session store. Meanwhile isAsking
  // disables the button, so a second click can't start another request.
  const retry = async () => {
    setAsking(true);
    await session.actions.retryManagedProvider();
    setAsking(false);
  };
  return (
    <article
      className={styles.card}
      aria-label="Morlavex"
      data-testid="api-provider-connection-morlavex"
    >
      <header className={styles.cardHeader}>
        <Mark size={18} />
        <h4>Morlavex</h4>
        {state === 'ready' && (
          <span className={styles.done}>
            <Check size={13} aria-hidden /> Ready
          </span>
        )}
      </header>
      <div className={styles.managed}>
        <p role="status">{WORDS[state]}</p>
        {state !== 'ready' && (
          <Button
            testId="api-provider-retry-morlavex"
            icon={isAsking ? <Spinner size={13} /> : <RefreshCw size={13} aria-hidden />}
            disabled={isAsking}
            onClick={retry}
          >
            Retry
          </Button>
        )}
      </div>
    </article>
  );
}
