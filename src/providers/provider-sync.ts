import type { ProviderKeyStatus, XaiSignInStatus } from '../../shared/provider-keys.ts';
import { PROVIDERS } from '../../shared/providers.ts';
import type { ProviderKeyState } from './provider-status.ts';

type Providers = Readonly<Record<string, ProviderKeyState>>;

/** Whoever has connected or left a provider since the backend was asked knows better than its answer. */
const isAhead = (now?: ProviderKeyState, asked?: ProviderKeyState) =>
  now?.status !== asked?.status ||
  now?.maskedKeys !== asked?.maskedKeys ||
  now?.oauthConnected !== asked?.oauthConnected;

/** What is known after the backend has told of the keys. `asked` is what was known before. */
export function mergeKeys(
  now: Providers,
  asked: Providers,
  keys: Readonly<Record<string, ProviderKeyStatus>>,
): Record<string, ProviderKeyState> {
  const merged = PROVIDERS.flatMap(({ id }) => {
    const [held, status] = [now[id], keys[id]];
    if (!status) return [];
    // Its account is told later.
    if (id === 'xai') return [[id, held ?? describeXai(held, status)]];
    return [[id, held && isAhead(held, asked[id]) ? held : describe(held, status)]];
  });
  return Object.fromEntries(merged);
}

export const mergeXai = (
  now: ProviderKeyState | undefined,
  asked: ProviderKeyState | undefined,
  key: ProviderKeyStatus,
  account: Partial<XaiSignInStatus>,
) => (now && isAhead(now, asked) ? now : describeXai(now, key, account));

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
  { connected = false, activeMode, email, usage, error }: Partial<XaiSignInStatus> = {},
): ProviderKeyState {
  const running = {
    apiKeyValidating: held?.apiKeyValidating,
    oauthConnecting: held?.oauthConnecting,
  };
  /** Generations go on using a sign-in that has ended, until the person chooses the key. */
  const ended = !connected && activeMode === 'oauth' ? error : undefined;
  if (!hasKeys && !connected) {
    return { ...nothingKnown(held), ...running, oauthConnected: false, error: ended };
  }
  const usesAccount = ended !== undefined || (connected && (activeMode === 'oauth' || !hasKeys));
  return {
    ...nothingKnown(held),
    ...running,
    status: 'valid',
    maskedKeys: hasKeys ? (maskedKeys ?? held?.maskedKeys) : undefined,
    connectedAt: held?.connectedAt ?? Date.now(),
    authMethod: usesAccount ? 'supergrok' : 'api-key',
    oauthConnected: connected,
    error: ended,
    ...(connected && { accountEmail: email, usage }),
  };
}
