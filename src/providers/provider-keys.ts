/*
 * Carries provider keys from what a person types to the backend, and mirrors the outcome in the
 * provider status store. A synchronisation remembers the store as it was before asking, then
 * merges the answers so that changes made meanwhile can win. Typed keys are checked first and
 * saved second; after that the page holds a masked form of them. Changes to an entry go through
 * changeProvider or putProviders, which write the local cache too.
 */
import { messageOf } from '../../shared/failure.ts';
import { cleanKey, maskKey } from '../../shared/provider-keys.ts';
import { createAccountStore, watchAccount } from '../backend/kept-for-account.ts';
import { callShell } from '../backend/shell.ts';
import { moveLegacyProviderKeys, removeLegacyProviderKeys } from './legacy-provider-keys.ts';
import { changeProvider, putProviders, useProviderStatuses } from './provider-status.ts';
import { mergeKeys, mergeXai } from './provider-sync.ts';

/** Whether the backend has told which providers there are, or why it can't. */
export const useProviderList = createAccountStore<{
  state: 'asking' | 'known' | 'failed';
  trouble?: string;
}>(() => ({ state: 'asking' }));

const stateOf = (id: string) => useProviderStatuses.getState()[id];

/** Once for each start of the page. */
export async function startProviderKeys() {
  await synchroniseProviders();
  if (await moveLegacyProviderKeys()) await synchroniseProviders();
}

/** Brings what this page remembers of the providers up to date with the backend. */
export async function synchroniseProviders() {
  useProviderList.setState({ state: 'asking', trouble: undefined });
  try {
    // Taken before the calls, for comparison with the store afterwards. A key saved meanwhile
    // brings a new maskedKeys object, so mergeKeys keeps that entry over the older answer.
    const asked = useProviderStatuses.getState();
    // Not awaited yet, so that it runs beside key-status. Its own catch turns a failure into "not
    // connected", and the list of keys becomes known all the same.
    const askingAccount = callShell('xai-sign-in-status').catch(() => ({ connected: false }));
    const keys = await callShell('key-status');
    const merged = mergeKeys(useProviderStatuses.getState(), asked, keys);
    putProviders(merged);
    useProviderList.setState({ state: 'known' });
    // Slower than the rest: xAI is asked for the account's usage.
    const account = await askingAccount;
    if (!keys.xai) return;
    // Without an earlier xAI entry, merged.xai stands in for it. Otherwise the entry that was put
    // there just above would count as ahead, and the account's answer would be dropped.
    const xai = mergeXai(stateOf('xai'), asked.xai ?? merged.xai, keys.xai, account);
    // Spreads the store as it is now, not merged: putProviders replaces everything, and other
    // providers may have changed during the wait.
    putProviders({ ...useProviderStatuses.getState(), xai });
  } catch (error) {
    useProviderList.setState({ state: 'failed', trouble: messageOf(error) });
  }
}

export function updateKeyValue(providerId: string, field: string, text: string) {
  const provider = stateOf(providerId);
  changeProvider(providerId, {
    keyValues: { ...provider?.keyValues, [field]: text },
    status: provider?.oauthConnected ? 'valid' : 'idle',
    error: undefined,
  });
}

/** Has the provider check the typed keys, and keeps them when it takes them. */
export async function validateProvider(providerId: string) {
  const { keyValues = {}, oauthConnected } = stateOf(providerId) ?? {};
  const isSameAccount = watchAccount();
  const isXai = providerId === 'xai';
  // Reads the sign-in anew, since it may have changed during the check. The typed keys stay, so
  // that they can be corrected.
  const refuse = (error: string) =>
    isSameAccount() &&
    changeProvider(providerId, {
      status: stateOf(providerId)?.oauthConnected ? 'valid' : 'invalid',
      apiKeyValidating: false,
      error,
    });

  changeProvider(providerId, {
    status: oauthConnected ? 'valid' : 'validating',
    apiKeyValidating: isXai,
    error: undefined,
  });
  let notice: string | undefined;
  try {
    const check = await callShell('validate-keys', { providerId, keys: keyValues });
    if (!check.valid) return void refuse(check.error || 'Invalid API key');
    if (!isSameAccount()) return;
    notice = check.notice;
    await callShell('save-keys', { providerId, keys: keyValues });
  } catch (error) {
    return void refuse(messageOf(error) || 'Validation failed');
  }
  const masked = Object.entries(keyValues).map(([field, key]) => [field, maskKey(cleanKey(key))]);
  changeProvider(providerId, {
    keyValues: {},
    status: 'valid',
    apiKeyValidating: false,
    maskedKeys: Object.fromEntries(masked),
    connectedAt: Date.now(),
    error: notice,
    ...(isXai && { authMethod: 'api-key' }),
  });
  // An older copy would take the new key's place at the next start.
  await removeLegacyProviderKeys(providerId);
}

export async function deleteProvider(providerId: string) {
  try {
    // The older copy goes first. If either call fails, the entry keeps its state and shows the
    // error.
    await removeLegacyProviderKeys(providerId);
    await callShell('delete-keys', { providerId });
  } catch (error) {
    changeProvider(providerId, { error: messageOf(error) || 'The key could not be deleted' });
    return;
  }
  const nothing = { keyValues: {}, maskedKeys: undefined, error: undefined };
  if (stateOf(providerId)?.oauthConnected) {
    changeProvider(providerId, { ...nothing, authMethod: 'supergrok' });
  } else {
    changeProvider(providerId, {
      ...nothing,
      status: 'idle',
      authMethod: undefined,
      connectedAt: undefined,
    });
  }
}
