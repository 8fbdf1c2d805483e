/** The state of the user's own keys for a provider. */
export interface ProviderKeyStatus {
  /** Whether all keys that the provider needs are saved. */
  hasKeys: boolean;
  /** The last characters of each saved key, by key name. */
  maskedKeys?: Record<string, string>;
}

/**
 * The key without what copying adds to it: blanks, line breaks and characters that can't be seen. A
 * service account is a JSON text, in which blanks belong to the key.
 */
export function cleanKey(copied: string) {
  const visible = copied.replace(/\p{Cf}/gu, '').trim();
  return visible.startsWith('{') ? visible : visible.replace(/\s/g, '');
}

/** Whether the key can't be a whole one, for example because it was copied with dots in its middle. */
export const isBrokenKey = (key: string) => !key.startsWith('{') && /[^!-~]/.test(key);

export const maskKey = (key = '') => `••••${key.length > 4 ? key.slice(-4) : ''}`;

/**
 * The result of checking a key. `notice` says what a right key or its account still lacks. `isRefused` is
 * true when the provider refused the key, and not when the check itself failed.
 */
export type KeyCheck =
  { valid: true; notice?: string } | { valid: false; error: string; isRefused?: boolean };

export const BALANCE_PROVIDER_IDS = ['fal', 'kie', 'openrouter', 'runware'] as const;
type BalanceProviderId = (typeof BALANCE_PROVIDER_IDS)[number];

export const isBalanceProvider = (id: string): id is BalanceProviderId =>
  BALANCE_PROVIDER_IDS.some((known) => known === id);

/** The message for an ordinary fal key, which can generate but not read the balance. */
export const FAL_NEEDS_ADMIN_KEY = 'Fal balance requires an Admin API key';

/** The currency of services that count in credits of their own. */
export const CREDITS = 'credits';

export interface ProviderBalance {
  /** Null when the provider states no amount. */
  amount: number | null;
  currency: string;
  /** Whether the amount is that of the whole account or what is left of one key's limit. */
  scope: 'account' | 'key';
  /** True when the key has no spending limit. */
  unlimited?: boolean;
  /** The amount that the key has spent so far. */
  usage?: number | null;
}

export type XaiCredentialMode = 'api-key' | 'oauth';
export type XaiLoginStatus = 'idle' | 'pending' | 'connected' | 'error';

export interface XaiSignInStart {
  /** The sign-in page to open in the user's browser. */
  authUrl: string;
  status: 'pending';
}

export interface XaiSignInStatus {
  connected: boolean;
  /** Which of the two credentials generations use. */
  activeMode: XaiCredentialMode;
  email?: string;
  accountId?: string;
  loginStatus: XaiLoginStatus;
  error?: string;
  usage?: XaiUsage;
}

export interface XaiUsage {
  weeklyUsedPercent: number;
  weeklyResetAt?: string;
  plan?: string;
}
