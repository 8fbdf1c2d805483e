import { rmSync } from 'node:fs';
import { clamp } from '../../../shared/clamp.ts';
import { Failure } from '../../../shared/failure.ts';
import type { XaiSignInStatus, XaiUsage } from '../../../shared/provider-keys.ts';
import { discoverXaiEndpoints, xaiSettings } from './endpoints.ts';
import { cancelSignIn, latestSignIn } from './sign-in.ts';
import {
  readTokens,
  requestTokens,
  tokenFile,
  tokensFrom,
  writeTokens,
  type XaiTokens,
} from './tokens.ts';

export { startXaiOAuthLogin } from './sign-in.ts';
export { setXaiAuthMode } from './tokens.ts';

const USAGE_TIMEOUT_MS = 15_000;

interface XaiAccountCredential {
  token: string;
  accountId?: string;
  email?: string;
}

export function getXaiOAuthStatus(): XaiSignInStatus {
  const { refreshToken, activeMode = 'api-key', email, accountId } = readTokens();
  const connected = refreshToken !== undefined;
  const { status, error } = latestSignIn() ?? {};
  return {
    connected,
    activeMode,
    ...(connected && { email, accountId }),
    loginStatus: status ?? (connected ? 'connected' : 'idle'),
    ...(status === 'error' && { error }),
  };
}

const SIGN_IN_ENDED =
  'Your sign-in with xAI has ended. Sign in again under API Providers, or choose your API key there.';

let refreshing: Promise<void> | undefined;

/**
 * The signed-in account's token; undefined when nobody is signed in. Throws when xAI no longer
 * accepts the sign-in.
 */
export async function getXaiOAuthCredential(): Promise<XaiAccountCredential | undefined> {
  const tokens = readTokens();
  if (!tokens.refreshToken) return undefined;
  if (tokens.accessToken && (tokens.expiresAt ?? 0) > Date.now()) return toCredential(tokens);
  refreshing ??= refresh(tokens.refreshToken).finally(() => {
    refreshing = undefined;
  });
  await refreshing;
  return toCredential(readTokens());
}

const toCredential = ({ accessToken: token, accountId, email }: XaiTokens) =>
  token ? { token, accountId, email } : undefined;

async function refresh(refreshToken: string) {
  const client_id = xaiSettings.clientId();
  const { token } = await discoverXaiEndpoints();
  const form = { grant_type: 'refresh_token', client_id, refresh_token: refreshToken };
  const answer = await requestTokens(token, form).catch((error: Failure) => {
    // The account was signed out elsewhere, or its subscription has ended.
    const isRefused = [400, 401, 403].includes(error.statusCode ?? 0);
    throw isRefused ? new Failure(SIGN_IN_ENDED, { statusCode: 401, cause: error }) : error;
  });
  const stored = readTokens();
  // Ignore the new tokens if the user has signed out or in again meanwhile.
  if (stored.refreshToken !== refreshToken) return;
  writeTokens(tokensFrom(answer, { refreshToken, activeMode: stored.activeMode ?? 'oauth' }));
}

type XaiCredential =
  ({ mode: 'oauth' } & XaiAccountCredential) | { mode: 'api-key'; token: string };

/** The credential that the user has chosen, unless the caller requires one kind. */
export async function resolveXaiCredential(
  apiKey: string | undefined,
  { apiKeyOnly = false, oauthOnly = false } = {},
): Promise<XaiCredential | undefined> {
  if (apiKeyOnly && oauthOnly) throw new Failure('Choose one xAI credential mode.');
  if (oauthOnly || (!apiKeyOnly && readTokens().activeMode === 'oauth')) {
    const account = await getXaiOAuthCredential();
    if (account) return { mode: 'oauth', ...account };
    if (oauthOnly) return undefined;
  }
  const token = apiKey?.trim();
  return token ? { mode: 'api-key', token } : undefined;
}

/**
 * The share of its weekly allowance that the account has used; undefined when xAI doesn't report
 * it.
 */
export async function getXaiOAuthUsage({
  token,
  accountId,
}: Partial<XaiAccountCredential> = {}): Promise<XaiUsage | undefined> {
  try {
    const billing = xaiSettings.billing();
    if (!billing || !token || !accountId) return undefined;
    const response = await fetch(`${billing}/v1/billing?format=credits`, {
      headers: {
        Accept: 'application/json',
        Authorization: `Bearer ${token}`,
        'X-XAI-Token-Auth': 'xai-grok-cli',
        'x-authenticateresponse': 'authenticate-response',
        'x-userid': accountId,
        'x-grok-client-version': '0.2.93',
        'x-grok-client-identifier': 'morlavex',
      },
      signal: AbortSignal.timeout(USAGE_TIMEOUT_MS),
    });
    if (!response.ok) return undefined;
    const { config = {} } = (await response.json()) as { config?: BillingConfig };
    const used = Number(config.creditUsagePercent);
    return {
      weeklyUsedPercent: Number.isFinite(used) ? clamp(used, 0, 100) : 0,
      weeklyResetAt: config.currentPeriod?.end,
      plan: config.subscriptionTierDisplay ?? config.subscriptionTier,
    };
  } catch {
    return undefined;
  }
}

interface BillingConfig {
  creditUsagePercent?: number;
  currentPeriod?: { end?: string };
  subscriptionTierDisplay?: string;
  subscriptionTier?: string;
}

/** Signs out of the xAI account. After that, generations use the API key. */
export function disconnectXaiOAuth() {
  cancelSignIn();
  rmSync(tokenFile(), { force: true });
}
