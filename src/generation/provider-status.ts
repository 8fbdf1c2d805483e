/*
 * Keeps the provider statuses in a store for components and a copy in localStorage. The store
 * starts from that copy, and writeProviderStatusCache updates both, so changes made through it
 * survive a restart.
 */
import { create } from 'zustand';

const STORAGE_KEY = 'apiProviders_status';

/** What is known of the person's own account at a provider. The keys themselves are never here. */
export interface ProviderStatus {
  status: 'idle' | 'validating' | 'valid' | 'invalid';
  maskedKeys?: Record<string, string>;
  /** Milliseconds since the epoch. */
  connectedAt?: number;
  authMethod?: 'api-key' | 'supergrok';
  oauthConnected?: boolean;
  accountEmail?: string;
}

export type ProviderStatuses = Readonly<Record<string, ProviderStatus>>;

export function readProviderStatusCache(): ProviderStatuses {
  try {
    const stored = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? 'null');
    // Missing, unreadable or non-object data counts as no statuses.
    return stored && typeof stored === 'object' && !Array.isArray(stored) ? stored : {};
  } catch {
    return {};
  }
}

export function writeProviderStatusCache(statuses: ProviderStatuses) {
  localStorage.setItem(STORAGE_KEY, JSON.stringify(statuses));
  // With true, the statuses replace the whole state, so providers missing from them disappear
  // instead of being merged in.
  useProviderStatuses.setState(statuses, true);
}

export const useProviderStatuses = create(readProviderStatusCache);

export const validProviderIds = (statuses: ProviderStatuses) =>
  Object.keys(statuses).filter((id) => statuses[id]?.status === 'valid');
