/*
 * Shows the window in which a person connects providers and switches models on or off. Its open
 * state and the provider statuses come from shared stores, and the rows change when those do. A
 * provider whose status is 'valid' gets a group of models in the lower section as well as its row
 * in the upper one. As long as no provider is listed, a loading line or an error with a retry
 * button takes the place of the rows.
 */
import { useEffect, useMemo } from 'react';
import { closeApiProviders, useApiProvidersOpen } from '../../providers/open-api-providers.ts';
import { synchroniseProviders, useProviderList } from '../../providers/provider-keys.ts';
import { useProviderStatuses } from '../../providers/provider-status.ts';
import { Button } from '../../ui/button.tsx';
import { Notice } from '../../ui/notice.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import { Window, WindowHeader } from '../../ui/window.tsx';
import styles from './api-providers.module.css';
import { ManagedConnection } from './ManagedConnection.tsx';
import { ManagedModels, ProviderModels } from './ModelGroups.tsx';
import { ProviderConnectionRow } from './ProviderConnectionRow.tsx';
import { listProviders } from './provider-list.ts';
import { XaiConnectionRow } from './XaiConnectionRow.tsx';

/** The window for connecting providers and for choosing the models that the canvas offers. */
export const ApiProvidersModal = () => (
  <Window
    isOpen={useApiProvidersOpen()}
    className={styles.panel}
    closedBy="none"
    data-canvas-theme="dark"
    testId="api-provider-modal"
    onClose={closeApiProviders}
  >
    <WindowHeader
      caption="Settings Panel"
      title="API Providers"
      closeLabel="Close API Providers"
      closeTestId="api-provider-close"
    />
    <ProvidersAndModels />
  </Window>
);

function ProvidersAndModels() {
  // Runs on mount only, so a list that failed to load earlier is asked for again without a click.
  // getState reads the store without subscribing, so another failure doesn't start a loop of
  // requests.
  useEffect(() => {
    if (useProviderList.getState().state === 'failed') synchroniseProviders();
  }, []);
  const states = useProviderStatuses();
  // The only dependency of the list below. The order is worked out when the first statuses arrive
  // and then stays: a provider connected while the window is open keeps its place, though
  // listProviders would now rank it first.
  const isKnown = Object.keys(states).length > 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a list that moves takes keys to the wrong company
  const providers = useMemo(() => listProviders(states), [isKnown]);
  // Filters by the current statuses, not by those the order was made from, so a group of models
  // comes and goes with its connection.
  const connected = providers.filter(({ id }) => states[id]?.status === 'valid');
  return (
    <>
      <section className={styles.connections} data-testid="api-provider-connections">
        <h3 className={styles.caption}>API Connections</h3>
        <p className={styles.hint}>Connect providers and manage saved credentials.</p>
        <ManagedConnection />
        {providers.map((provider) => {
          const Row = provider.id === 'xai' ? XaiConnectionRow : ProviderConnectionRow;
          const state = states[provider.id];
          // The list can be older than the statuses, so a provider that no longer has one is
          // skipped.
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
    </>
  );
}

/** Shown until the backend has answered which providers there are. */
function MissingProviders() {
  const { state, trouble } = useProviderList();
  // Anything but 'failed' counts as still loading, so the error and its button show only after a
  // request has really failed.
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
