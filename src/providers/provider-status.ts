import { asObject } from '../../shared/fields.ts';
import type { XaiUsage } from '../../shared/provider-keys.ts';
import { PROVIDERS } from '../../shared/providers.ts';
import { createAccountStore } from '../backend/kept-for-account.ts';
import { readStored } from '../backend/read-stored.ts';

const STORAGE_KEY = 'apiProviders_status';

/** What is remembered of the person's own account at a provider. The keys themselves never are. */
interface ProviderStatus {
  status: 'idle' | 'validating' | 'valid' | 'invalid';
  maskedKeys?: Record<string, string>;
  /** Milliseconds since the epoch. */
  connectedAt?: number;
  /** Which xAI credit pays. */
  authMethod?: XaiAuthMethod;
  oauthConnected?: boolean;
  accountEmail?: string;
}

export type XaiAuthMethod = 'api-key' | 'supergrok';

export interface ProviderKeyState extends ProviderStatus {
  /** Typed, and not yet saved. */
  keyValues: Record<string, string>;
  usage?: XaiUsage;
  error?: string;
  /** xAI shows these beside its status, which the account may keep at "valid". */
  apiKeyValidating?: boolean;
  oauthConnecting?: boolean;
}

type ProviderStatuses = Readonly<Record<string, ProviderStatus>>;

export const readProviderStatusCache = () =>
  (asObject(readStored(STORAGE_KEY)) ?? {}) as ProviderStatuses;

export function writeProviderStatusCache(statuses: ProviderStatuses) {
  const remembered = Object.entries(statuses).map(([id, provider]) => {
    const { status, maskedKeys, connectedAt, authMethod, oauthConnected, accountEmail } = provider;
    const fields = { status, maskedKeys, connectedAt, authMethod, oauthConnected, accountEmail };
    return [id, fields];
  });
  localStorage.setItem(STORAGE_KEY, JSON.stringify(Object.fromEntries(remembered)));
}

function recallProviders(): Record<string, ProviderKeyState> {
  const cache = readProviderStatusCache();
  const known = PROVIDERS.filter(({ id }) => cache[id]).map(({ id }) => {
    const status = cache[id]?.status === 'valid' ? 'valid' : 'idle';
    return [id, { ...cache[id], status, keyValues: {} }];
  });
  return Object.fromEntries(known);
}

/** The providers that the backend works with, in the catalog's order. */
export const useProviderStatuses = createAccountStore(recallProviders);

/** Keeps what a restart has to know before the backend answers: which models may be picked. */
export function putProviders(providers: Record<string, ProviderKeyState>) {
  useProviderStatuses.setState(providers, true);
  writeProviderStatusCache(providers);
}

export function changeProvider(id: string, fields: Partial<ProviderKeyState>) {
  const providers = useProviderStatuses.getState();
  const provider = providers[id];
  if (provider) putProviders({ ...providers, [id]: { ...provider, ...fields } });
}

export const validProviderIds = (statuses: ProviderStatuses) =>
  Object.keys(statuses).filter((id) => statuses[id]?.status === 'valid');
