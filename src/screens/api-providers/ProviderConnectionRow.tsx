/*
 * Shows the card of a provider that is connected by keys alone. With the status 'valid' it has the
 * masked keys and a button that deletes them, and with any other status the form for entering
 * them. Nothing is kept here, so the card changes over when the store reports a new status.
 */
import type { ProviderDefinition } from '../../../shared/providers.ts';
import { deleteProvider } from '../../providers/provider-keys.ts';
import type { ProviderKeyState } from '../../providers/provider-status.ts';
import { ConnectionCard, MaskedKey, ProviderTrouble, SavedCredential } from './ConnectionCard.tsx';
import { KeyForm } from './KeyForm.tsx';
import { ProviderBalance } from './ProviderBalance.tsx';

export interface ConnectionRowProps {
  provider: ProviderDefinition;
  state: ProviderKeyState;
}

export function ProviderConnectionRow({ provider, state }: ConnectionRowProps) {
  const { id, name, keyFields } = provider;
  // An error can come with a valid status too. It then takes the place of the balance.
  const { status, maskedKeys, error } = state;
  const isConnected = status === 'valid';
  // The form stays in place during the check, with its fields read-only.
  const isChecking = status === 'validating';
  // Links the fields to the error text, which screen readers then read with a refused key.
  const troubleId = `api-provider-error-${id}`;
  return (
    <ConnectionCard provider={provider} isConnected={isConnected}>
      {isConnected ? (
        <SavedCredential
          removal={`Delete ${name} key`}
          testId={`api-provider-delete-${id}`}
          onRemove={() => deleteProvider(id)}
        >
          {keyFields.map(({ key }) => (
            <MaskedKey key={key}>{maskedKeys?.[key]}</MaskedKey>
          ))}
        </SavedCredential>
      ) : (
        <KeyForm
          provider={provider}
          state={state}
          isChecking={isChecking}
          isRefused={status === 'invalid'}
          troubleId={troubleId}
        />
      )}
      {isConnected && !error ? (
        <ProviderBalance id={id} />
      ) : (
        <ProviderTrouble id={troubleId}>{error}</ProviderTrouble>
      )}
    </ConnectionCard>
  );
}
