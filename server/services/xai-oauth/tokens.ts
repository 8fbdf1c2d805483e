import { join } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import { filledTextOf } from '../../../shared/fields.ts';
import type { XaiCredentialMode } from '../../../shared/provider-keys.ts';
import { configFolder } from '../../application-folder.ts';
import { changeSecretJson, readSecretJson } from '../../utils/secret-json.ts';
import { readTokenClaims } from '../../utils/token-claims.ts';
import { askXaiSignIn } from './endpoints.ts';

/** The content of `xai-oauth.json`. */
export interface XaiTokens {
  accessToken?: string;
  /** The refresh token. An account with one is signed in. */
  refreshToken?: string;
  /**
   * The time from which the access token is treated as expired, in milliseconds since the epoch.
   */
  expiresAt?: number;
  accountId?: string;
  email?: string;
  activeMode?: XaiCredentialMode;
}

const MODES: XaiCredentialMode[] = ['api-key', 'oauth'];
const REFRESH_MARGIN_MS = 120_000;
const LONGEST_REASON = 2000;

export const tokenFile = () => join(configFolder(), 'xai-oauth.json');

/** Reads the stored tokens. A file that can't be read counts as signed out. */
export function readTokens(): XaiTokens {
  try {
    return toTokens(readSecretJson(tokenFile()));
  } catch {
    return {};
  }
}

const toTokens = (content: Record<string, unknown>): XaiTokens => ({
  accessToken: filledTextOf(content.accessToken),
  refreshToken: filledTextOf(content.refreshToken),
  expiresAt: typeof content.expiresAt === 'number' ? content.expiresAt : undefined,
  accountId: filledTextOf(content.accountId),
  email: filledTextOf(content.email),
  activeMode: MODES.find((mode) => mode === content.activeMode),
});

export const writeTokens = (tokens: XaiTokens) =>
  changeSecretJson(tokenFile(), () => ({ ...tokens }));

/** Chooses the credential for generations. Without a sign-in, only the API key can be chosen. */
export const setXaiAuthMode = (activeMode: XaiCredentialMode) =>
  changeSecretJson(tokenFile(), (content) =>
    activeMode === 'oauth' && Object.keys(content).length === 0
      ? undefined
      : { ...content, activeMode },
  );

interface TokenAnswer {
  access_token?: string;
  refresh_token?: string;
  id_token?: string;
  expires_in?: number;
}

/** Requests tokens. The form contains secrets, which must not appear in errors. */
export async function requestTokens(
  endpoint: URL,
  form: Record<string, string>,
  signal?: AbortSignal,
): Promise<TokenAnswer> {
  // Redirects are refused, since they could send the secrets to another host.
  const options = { method: 'POST', body: new URLSearchParams(form), redirect: 'error' } as const;
  const response = await askXaiSignIn(endpoint, options, signal);
  const answer = ((await response.json().catch(() => undefined)) ?? {}) as TokenAnswer & {
    error?: unknown;
    error_description?: unknown;
  };
  if (!response.ok) {
    const { error, error_description } = answer;
    const reason =
      filledTextOf(error_description) ??
      filledTextOf(error) ??
      `xAI token exchange failed: HTTP ${response.status}`;
    const secrets = [form.refresh_token, form.code, form.code_verifier].filter(Boolean) as string[];
    const safe = secrets.reduce((text, secret) => text.replaceAll(secret, '[redacted]'), reason);
    throw new Failure(safe.slice(0, LONGEST_REASON), { statusCode: response.status });
  }
  if (answer.access_token) return answer;
  throw new Failure('xAI token response did not include an access token');
}

/** The tokens to store. xAI may leave out the refresh token while the old one stays valid. */
export function tokensFrom(
  answer: TokenAnswer,
  { activeMode, refreshToken }: Pick<XaiTokens, 'activeMode' | 'refreshToken'>,
): XaiTokens {
  // Read without checking the signature, since they are only shown.
  const { sub, email } = readTokenClaims(answer.id_token || answer.access_token);
  const tokens = {
    accessToken: answer.access_token,
    refreshToken: filledTextOf(answer.refresh_token) ?? refreshToken,
    expiresAt: Date.now() + (Number(answer.expires_in) || 3600) * 1000 - REFRESH_MARGIN_MS,
    accountId: filledTextOf(sub),
    email: filledTextOf(email)?.toLowerCase(),
    activeMode,
  };
  if (tokens.refreshToken) return tokens;
  throw new Failure('xAI token response did not include a refresh token');
}
