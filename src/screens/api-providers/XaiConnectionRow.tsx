/*
 * Shows the xAI card with its two routes, an API key and a SuperGrok account, each with its own
 * controls for connecting and removing. A radio button marks the route in use. Each control calls
 * an action of the provider modules, and the card follows when the state it is given changes. Both
 * routes share one error line at the bottom.
 */
import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { deleteProvider } from '../../providers/provider-keys.ts';
import type { XaiAuthMethod } from '../../providers/provider-status.ts';
import {
  connectSuperGrok,
  disconnectSuperGrok,
  selectXaiAuthMethod,
} from '../../providers/xai-account.ts';
import { Button } from '../../ui/button.tsx';
import checks from '../../ui/check.module.css';
import { Spinner } from '../../ui/spinner.tsx';
import styles from './api-providers.module.css';
import { ConnectionCard, MaskedKey, ProviderTrouble, SavedCredential } from './ConnectionCard.tsx';
import { KeyForm } from './KeyForm.tsx';
import type { ConnectionRowProps } from './ProviderConnectionRow.tsx';
import { describeXaiAccount } from './provider-list.ts';

/**
 * The id of the shared error line, which the key fields point to while there is an error.
 */
const TROUBLE = 'xai-provider-error';

/** xAI can be connected by a key or by an account. With both, the person chooses which one is used. */
export function XaiConnectionRow({ provider, state }: ConnectionRowProps) {
  // The general status isn't read, as each route has its own sign of a connection: maskedKeys for
  // the key, oauthConnected for the account.
  const { maskedKeys, authMethod, oauthConnected, oauthConnecting, apiKeyValidating, error } =
    state;
  // The flag can be undefined, which counts as not checking. isReadyToCheck looks at the same
  // flag, so the button is disabled while the fields are read-only.
  const isChecking = apiKeyValidating === true;
  // The card gets no isConnected, because each route shows its own mark instead of one in the
  // header.
  return (
    <ConnectionCard provider={provider}>
      <fieldset className={styles.routes}>
        <legend>Choose which xAI credits Morlavex should use</legend>
        <Route
          id="xai-route-api-key"
          method="api-key"
          title="API key"
          subtitle="Uses direct xAI API credits"
          isAvailable={maskedKeys !== undefined}
          chosen={authMethod}
        >
          {maskedKeys ? (
            <SavedCredential
              removal="Delete xAI API key"
              testId="api-provider-delete-xai"
              onRemove={() => deleteProvider('xai')}
            >
              <MaskedKey>{maskedKeys.XAI_API_KEY}</MaskedKey>
            </SavedCredential>
          ) : (
            <KeyForm
              provider={provider}
              state={state}
              isChecking={isChecking}
              isRefused={error !== undefined}
              troubleId={TROUBLE}
            />
          )}
        </Route>
        <Route
          id="xai-route-supergrok"
          method="supergrok"
          title="SuperGrok"
          subtitle="Uses subscription credits"
          isAvailable={oauthConnected === true}
          chosen={authMethod}
        >
          {oauthConnected ? (
            <SavedCredential
              removal="Disconnect SuperGrok"
              testId="api-provider-disconnect-xai"
              onRemove={disconnectSuperGrok}
            >
              <p className={styles.account} data-ph-mask>
                {describeXaiAccount(state)}
              </p>
            </SavedCredential>
          ) : (
            <div className={styles.keys}>
              <Button
                testId="api-provider-connect-xai"
                className={styles.wide}
                icon={oauthConnecting && <Spinner size={13} />}
                disabled={oauthConnecting}
                onClick={connectSuperGrok}
              >
                {oauthConnecting ? 'Connecting' : 'Add SuperGrok'}
              </Button>
              {oauthConnecting && (
                <Button testId="api-provider-cancel-xai" look="quiet" onClick={disconnectSuperGrok}>
                  Cancel
                </Button>
              )}
            </div>
          )}
        </Route>
      </fieldset>
      <ProviderTrouble id={TROUBLE}>{error}</ProviderTrouble>
    </ConnectionCard>
  );
}

interface RouteProps {
  id: string;
  method: XaiAuthMethod;
  title: string;
  subtitle: string;
  /**
   * Whether this route is connected. If not, its radio button is disabled.
   */
  isAvailable: boolean;
  /**
   * The method in use, the same value for both routes, which each compares with its own method.
   */
  chosen: XaiAuthMethod | undefined;
  children: ReactNode;
}

/**
 * The children stand outside the label, so a click on a masked key or an account name doesn't
 * choose the route.
 */
function Route({ id, method, title, subtitle, isAvailable, chosen, children }: RouteProps) {
  // The stored choice isn't enough: if it still says 'api-key' when there is no key, this is false
  // and the radio button stays unchecked.
  const isChosen = isAvailable && chosen === method;
  // React writes data-chosen as "true" or "false", so both routes carry the attribute. keepFocus
  // in ConnectionCard.tsx relies on that: it looks for the attribute, whatever its value, to find
  // the route that lost the focus, and then searches that route for a text field or a checked
  // radio button.
  return (
    <div className={styles.route} data-chosen={isChosen}>
      <label htmlFor={id}>
        <input
          id={id}
          type="radio"
          className={checks.check}
          name="xai-auth-route"
          disabled={!isAvailable}
          checked={isChosen}
          data-testid={id}
          onChange={() => selectXaiAuthMethod(method)}
        />
        <span>
          {title}
          <small>{subtitle}</small>
        </span>
        {isAvailable && (
          <span className={styles.done}>
            <Check size={13} aria-hidden /> {isChosen ? 'Selected' : 'Connected'}
          </span>
        )}
      </label>
      {children}
    </div>
  );
}
