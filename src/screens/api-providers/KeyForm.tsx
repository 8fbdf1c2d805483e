/*
 * Renders a text field for each key that a provider needs, and the button that starts the check.
 * The form holds no values itself: typing goes to updateKeyValue, and the text comes back through
 * the state. One rule, isReadyToCheck, guards both the button and the submit handler.
 */
import type { ProviderDefinition } from '../../../shared/providers.ts';
import { updateKeyValue, validateProvider } from '../../providers/provider-keys.ts';
import type { ProviderKeyState } from '../../providers/provider-status.ts';
import { Button } from '../../ui/button.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import styles from './api-providers.module.css';
import { isReadyToCheck } from './provider-list.ts';

interface KeyFormProps {
  provider: ProviderDefinition;
  state: ProviderKeyState;
  /**
   * The rows pass this and isRefused in because they derive them differently: from the status for
   * most providers, from apiKeyValidating and the error for xAI.
   */
  isChecking: boolean;
  isRefused: boolean;
  troubleId: string;
}

/** The fields for a provider's key. Enter checks it. */
export function KeyForm({ provider, state, isChecking, isRefused, troubleId }: KeyFormProps) {
  const { id, keyFields } = provider;
  return (
    <form
      className={styles.keys}
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and reload the page.
        event.preventDefault();
        // Needs text in every field: with two keys, one of them just spaces, nothing is sent.
        if (isReadyToCheck(provider, state)) validateProvider(id);
      }}
    >
      {keyFields.map(({ key, placeholder }) => (
        <input
          key={key}
          // Browsers would offer to save a key as the Morlavex password if this were a password field.
          type="text"
          autoComplete="off"
          spellCheck={false}
          className={styles.key}
          placeholder={placeholder}
          aria-label={placeholder.replace('Enter ', '')}
          aria-invalid={isRefused}
          aria-describedby={isRefused ? troubleId : undefined}
          readOnly={isChecking}
          value={state.keyValues[key] ?? ''}
          data-ph-mask
          data-testid={`api-provider-key-${id}`}
          onChange={(event) => updateKeyValue(id, key, event.target.value)}
        />
      ))}
      <Button
        testId={`api-provider-validate-${id}`}
        type="submit"
        look="primary"
        icon={isChecking && <Spinner size={13} />}
        disabled={!isReadyToCheck(provider, state)}
      >
        {isChecking ? 'Validating' : 'Validate'}
      </Button>
    </form>
  );
}
