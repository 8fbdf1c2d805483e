import { join } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import { filledTextOf } from '../../../shared/fields.ts';
import type { XaiCredentialMode } from '../../../shared/provider-keys.ts';
import { configFolder } from '../../application-folder.ts';
import { changeSecretJson, readSecretJson } from '../../utils/secret-json.ts';
import { readTokenClaims } from '../../utils/token-claims.ts';
import { askXaiSignIn } from './endpoints.ts';

/** What `xai-oauth.json` holds. */
export interface XaiTokens {
  accessToken?: string;
  /** Whoever has it is signed in. */
  refreshToken?: string;
  /** From this time on the access token counts as expired. */
  expiresAt?: number;
  accountId?: string;
  email?: string;
  activeMode?: XaiCredentialMode;
}

const MODES: XaiCredentialMode[] = ['api-key', 'oauth'];
const REFRESH_MARGIN_MS = 120_000;
const LONGEST_REASON = 2000;

export const tokenFile = () => join(configFolder(), 'xai-oauth.json');

/** A file that cannot be read counts as signed out. */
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

/** The credential that generations use. Without a sign-in it can only be the key. */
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

/** Asks for tokens with a form that holds secrets, none of which may stand in an error. */
export async function requestTokens(
  endpoint: URL,
  form: Record<string, string>,
  signal?: AbortSignal,
): Promise<TokenAnswer> {
  // A redirect would take the secrets along, to whatever host it names.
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

/** xAI may leave the refresh token out when it stays valid. */
export function tokensFrom(
  answer: TokenAnswer,
  { activeMode, refreshToken }: Pick<XaiTokens, 'activeMode' | 'refreshToken'>,
): XaiTokens {
  // For display only.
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
