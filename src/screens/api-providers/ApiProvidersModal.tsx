import { X } from 'lucide-react';
import { useEffect, useId, useLayoutEffect, useRef } from 'react';
import { synchroniseProviders, useProviderList } from '../../generation/provider-keys.ts';
import { useProviderStatuses } from '../../generation/provider-status.ts';
import { Button } from '../../ui/button.tsx';
import { Notice } from '../../ui/notice.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import { useLingering } from '../../ui/use-lingering.ts';
import { useModalTouchLock } from '../../ui/use-modal-touch-lock.ts';
import styles from './api-providers.module.css';
import { ManagedConnection } from './ManagedConnection.tsx';
import { ManagedModels, ProviderModels } from './ModelGroups.tsx';
import { closeApiProviders, useApiProvidersOpen } from './open-state.ts';
import { ProviderConnectionRow } from './ProviderConnectionRow.tsx';
import { listProviders } from './provider-list.ts';
import { XaiConnectionRow } from './XaiConnectionRow.tsx';

const API_PROVIDERS_CLOSE_DELAY_MS = 150;

/** Where one connects outside providers and chooses which models the canvas offers. */
export function ApiProvidersModal() {
  const isOpen = useApiProvidersOpen();
  const { shown, isLeaving } = useLingering(isOpen || undefined, API_PROVIDERS_CLOSE_DELAY_MS);
  return shown && <ApiProvidersWindow isLeaving={isLeaving} />;
}

function ApiProvidersWindow({ isLeaving }: { isLeaving: boolean }) {
  const dialog = useRef<HTMLDialogElement>(null);
  const heading = useId();
  useModalTouchLock(true);
  useLayoutEffect(() => {
    const element = dialog.current;
    element?.showModal();
    // Gives the keyboard back to where it was, which a removed element can't.
    return () => element?.close();
  }, []);
  useEffect(() => {
    if (useProviderList.getState().state === 'failed') synchroniseProviders();
  }, []);
  const states = useProviderStatuses();
  const providers = listProviders(states);
  const connected = providers.filter(({ id }) => states[id]?.status === 'valid');

  return (
    <dialog
      ref={dialog}
      className={styles.panel}
      closedby="none"
      aria-labelledby={heading}
      data-canvas-theme="dark"
      data-modal-touch-lock="true"
      data-leaving={isLeaving}
      data-testid="api-provider-modal"
    >
      <header className={styles.header}>
        <div>
          <p className={styles.caption}>Settings Panel</p>
          <h2 id={heading} className={styles.title}>
            API Providers
          </h2>
        </div>
        <button
          type="button"
          className={styles.iconButton}
          aria-label="Close API Providers"
          data-testid="api-provider-close"
          onClick={closeApiProviders}
        >
          <X size={18} aria-hidden />
        </button>
      </header>
      <section className={styles.connections} data-testid="api-provider-connections">
        <h3 className={styles.caption}>API Connections</h3>
        <p className={styles.hint}>Connect providers and manage saved credentials.</p>
        <ManagedConnection />
        {providers.map((provider) => {
          const Row = provider.id === 'xai' ? XaiConnectionRow : ProviderConnectionRow;
          const state = states[provider.id];
          return state && <Row key={provider.id} provider={provider} state={state} />;
        })}
        {providers.length === 0 && <MissingProviders />}
      </section>
      <section className={styles.models} data-testid="api-provider-models">
        <h3 className={styles.caption}>Available Models</h3>
        <p className={styles.hint}>Enable the image and video models shown in node selectors.</p>
        <ManagedModels />
        {connected.map(({ id, name }) => (
          <ProviderModels key={id} id={id} name={name} />
        ))}
        {connected.length === 0 && (
          <p className={styles.hint}>The models of a provider appear here when it is connected.</p>
        )}
      </section>
    </dialog>
  );
}

/** The first start, before the backend has told which providers there are. */
function MissingProviders() {
  const { state, trouble } = useProviderList();
  if (state !== 'failed') {
    return (
      <p className={styles.working} role="status" data-testid="api-provider-loading">
        <Spinner size={14} /> Looking up your connections
      </p>
    );
  }
  return (
    <div className={styles.failed}>
      <Notice testId="api-provider-trouble">
        Your connections could not be read.
        <small>{trouble}</small>
      </Notice>
      <Button testId="api-provider-try-again" onClick={synchroniseProviders}>
        Try again
      </Button>
    </div>
  );
}
