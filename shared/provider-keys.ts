/** What the backend answers about the user's own credentials for outside services. */
export interface ProviderKeyStatus {
  /** All keys that the provider needs are there. */
  hasKeys: boolean;
  /** Only their last characters, by key name. */
  maskedKeys?: Record<string, string>;
}

export const maskKey = (key = '') => `••••${key.length > 4 ? key.slice(-4) : ''}`;

/** `isRefused` tells the provider's own no from a check that could not be made. */
export type KeyCheck = { valid: true } | { valid: false; error: string; isRefused?: boolean };

export const BALANCE_PROVIDER_IDS = ['fal', 'kie', 'openrouter', 'runware'] as const;
type BalanceProviderId = (typeof BALANCE_PROVIDER_IDS)[number];

export const isBalanceProvider = (id: string): id is BalanceProviderId =>
  BALANCE_PROVIDER_IDS.some((known) => known === id);

/** An ordinary key of fal draws, but may not ask what is left. */
export const FAL_NEEDS_ADMIN_KEY = 'Fal balance requires an Admin API key';

/** In place of a currency, where a service counts in its own. */
export const CREDITS = 'credits';

export interface ProviderBalance {
  /** Null when the provider names no amount. */
  amount: number | null;
  currency: string;
  /** Of the whole account, or what is left of one key's limit. */
  scope: 'account' | 'key';
  /** The key has no limit. */
  unlimited?: boolean;
  /** What the key has cost so far. */
  usage?: number | null;
}

export type XaiCredentialMode = 'api-key' | 'oauth';
export type XaiLoginStatus = 'idle' | 'pending' | 'connected' | 'error';

export interface XaiSignInStart {
  /** To be opened in the user's browser. */
  authUrl: string;
  status: 'pending';
}

export interface XaiSignInStatus {
  connected: boolean;
  /** The credential that generations use. */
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
