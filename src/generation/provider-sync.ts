/*
 * Combines the backend's answer about provider keys with what the window already holds. For each
 * listed provider, mergeProviders either keeps the held state or builds a new one from the answer,
 * with a separate path for xAI, which can be connected by key or by account.
 */
import type { ProviderKeyStatus, XaiSignInStatus } from '../../shared/provider-keys.ts';
import { PROVIDERS } from '../../shared/providers.ts';
import type { ProviderKeyState } from './provider-status.ts';

type Providers = Readonly<Record<string, ProviderKeyState>>;

interface BackendAnswer {
  keys: Readonly<Record<string, ProviderKeyStatus>>;
  /** Comes later than the keys: xAI is asked for the account's usage. */
  account?: Partial<XaiSignInStatus>;
}

/**
 * What is known after the backend has answered. `asked` is what was known when it was asked: whoever
 * has connected or left a provider since then knows better.
 */
export function mergeProviders(now: Providers, asked: Providers, answer: BackendAnswer) {
  const { keys, account } = answer;
  // Providers without an entry in the answer's keys are left out of the result, even if they are
  // held now.
  const merged = PROVIDERS.filter(({ id }) => Object.hasOwn(keys, id)).map(({ id }) => {
    const held = now[id];
    // If any of these three fields changed while the backend was answering, the held state is
    // newer than the answer and wins.
    const isAhead =
      held?.status !== asked[id]?.status ||
      held?.maskedKeys !== asked[id]?.maskedKeys ||
      held?.oauthConnected !== asked[id]?.oauthConnected;
    // Until the account part arrives, a held xAI state stays. Otherwise a person who is signed in
    // without a key would briefly appear disconnected.
    const isUndecided = id === 'xai' && !account;
    if (held && (isAhead || isUndecided)) return [id, held];
    const status = keys[id] as ProviderKeyStatus;
    return [id, id === 'xai' ? describeXai(held, status, account) : describe(held, status)];
  });
  return Object.fromEntries(merged) as Record<string, ProviderKeyState>;
}

/**
 * Resets everything except the key values, so callers must add back whatever else should stay.
 */
const nothingKnown = (held?: ProviderKeyState): ProviderKeyState => ({
  status: 'idle',
  keyValues: held?.keyValues ?? {},
});

function describe(
  held: ProviderKeyState | undefined,
  { hasKeys, maskedKeys }: ProviderKeyStatus,
): ProviderKeyState {
  if (!hasKeys) return nothingKnown(held);
  return {
    ...nothingKnown(held),
    status: 'valid',
    maskedKeys: maskedKeys ?? held?.maskedKeys,
    connectedAt: held?.connectedAt ?? 0,
  };
}

function describeXai(
  held: ProviderKeyState | undefined,
  { hasKeys, maskedKeys }: ProviderKeyStatus,
  { connected = false, activeMode, email, usage }: Partial<XaiSignInStatus> = {},
): ProviderKeyState {
  const { oauthConnecting } = held ?? {};
  if (!hasKeys && !connected) {
    return { ...nothingKnown(held), oauthConnected: false, oauthConnecting };
  }
  // With both a key and a sign-in, activeMode decides. With a sign-in alone, the account is used
  // whatever the mode says.
  const usesAccount = connected && (activeMode === 'oauth' || !hasKeys);
  return {
    ...nothingKnown(held),
    oauthConnecting,
    status: 'valid',
    maskedKeys: hasKeys ? (maskedKeys ?? held?.maskedKeys) : undefined,
    connectedAt: held?.connectedAt ?? Date.now(),
    authMethod: usesAccount ? 'supergrok' : 'api-key',
    oauthConnected: connected,
    ...(connected && { accountEmail: email, usage }),
  };
}
