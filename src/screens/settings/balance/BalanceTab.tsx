/*
 * Lists a card for each provider whose key is valid, with the account's balance where the provider
 * can report one. Balances are requested when the set of connected providers changes, or by a
 * card's refresh button, and arrive through useBalances instead of as a return value. Providers
 * without a balance get a link to their console if one is known. With no valid key at all, the tab
 * offers a way to the API Providers settings instead.
 */
import { RefreshCw } from 'lucide-react';
import { useEffect, useState } from 'react';
import { FAL_NEEDS_ADMIN_KEY, isBalanceProvider } from '../../../../shared/provider-keys.ts';
import { PROVIDERS } from '../../../../shared/providers.ts';
import { openApiProviders } from '../../../providers/open-api-providers.ts';
import {
  type ProviderKeyState,
  useProviderStatuses,
  validProviderIds,
} from '../../../providers/provider-status.ts';
import { Button } from '../../../ui/button.tsx';
import { IconButton } from '../../../ui/icon-button.tsx';
import { Spinner } from '../../../ui/spinner.tsx';
import { closeSettings } from '../open-state.ts';
import settings from '../settings.module.css';
import styles from './balance.module.css';
import { loadProviderBalance, type ProviderBalanceView, useBalances } from './balances.ts';
import { FalAdminKeyHelp } from './FalAdminKeyHelp.tsx';

/** The balances of the person's own accounts, for providers that report one. */
export function BalanceTab() {
  const statuses = useProviderStatuses();
  const balances = useBalances();
  const connected = validProviderIds(statuses);
  // Joined to one text so that the effect compares the ids by content: fal and another id give the
  // same "fal,other" on the next render, and nothing is loaded again even if the array is a new
  // object. This relies on ids that contain no comma.
  const connectedIds = connected.join();
  useEffect(() => {
    for (const id of connectedIds.split(',')) loadProviderBalance(id);
  }, [connectedIds]);

  // This early return has to stay below the hooks, which must run on every render.
  if (connected.length === 0) {
    return (
      <div className={styles.none} data-testid="no-balances">
        <p>No API keys configured yet.</p>
        <p className={settings.dim}>Add keys in the API Providers settings.</p>
        <Button
          testId="balance-open-providers"
          look="primary"
          onClick={() => {
            closeSettings();
            openApiProviders();
          }}
        >
          Open API Providers
        </Button>
      </div>
    );
  }
  return (
    <div className={styles.grid}>
      {connected.map((id) => (
        <ProviderCard key={id} id={id} state={statuses[id]!} view={balances[id] ?? {}} />
      ))}
    </div>
  );
}

interface ProviderCardProps {
  id: string;
  state: ProviderKeyState;
  /**
   * An empty object until something is known about the provider, which the card shows as a dash.
   */
  view: ProviderBalanceView;
}

function ProviderCard({ id, state, view }: ProviderCardProps) {
  // The lookup may find nothing, so the name falls back to the id and the console link is left
  // out.
  const provider = PROVIDERS.find((one) => one.id === id);
  const name = provider?.name ?? id;
  // Takes the first masked key if there are several. With no masked keys the list is empty, its
  // first item is undefined, and the dots are used.
  const [mask = '••••'] = Object.values(state.maskedKeys ?? {});
  // Chooses between the refresh button with an amount and the plain dashboard link.
  const hasBalance = isBalanceProvider(id);
  // False until the refresh button is pressed, so the answers that load when the tab opens don't
  // all get read out.
  const [isAsked, setAsked] = useState(false);
  // An error takes the place of the amount, and the help for a fal admin key follows just when the
  // error is exactly that message. The detail text needs a value beside it, so it is never shown
  // next to the dash.
  return (
    <section className={styles.card} aria-label={name} data-testid={`balance-${id}`}>
      <div>
        <h3>{hasBalance ? `${name} Balance` : name}</h3>
        <code className={settings.dim}>{mask}</code>
      </div>
      {hasBalance ? (
        <>
          <IconButton
            label="Refresh balance"
            testId={`refresh-balance-${id}`}
            disabled={view.isLoading}
            onClick={() => {
              // Raised before the load starts, so the live region is already on when the answer
              // arrives.
              setAsked(true);
              loadProviderBalance(id);
            }}
          >
            {view.isLoading ? <Spinner size={14} /> : <RefreshCw size={14} aria-hidden />}
          </IconButton>
          {/* Only an answer that the person has asked for is announced. */}
          <div aria-live={isAsked ? 'polite' : 'off'} aria-atomic>
            {view.error ? (
              <p className={settings.trouble}>
                {view.error}
                {id === 'fal' && view.error === FAL_NEEDS_ADMIN_KEY && <FalAdminKeyHelp />}
              </p>
            ) : (
              <p className={styles.amount}>
                {view.value ?? '—'}
                {view.value && <small>{view.detail}</small>}
              </p>
            )}
          </div>
        </>
      ) : (
        provider?.consoleUrl && (
          <a
            className={settings.link}
            href={provider.consoleUrl}
            target="_blank"
            rel="noreferrer"
            data-testid={`dashboard-${id}`}
          >
            Open Dashboard ↗
          </a>
        )
      )}
    </section>
  );
}
