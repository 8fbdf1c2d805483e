import {
  OFFERED_IMAGE_MODELS,
  OFFERED_VIDEO_MODELS,
  PROVIDERS,
  type ProviderDefinition,
} from '../../../shared/providers.ts';
import type { ProviderKeyState } from '../../providers/provider-status.ts';

type Providers = Readonly<Record<string, ProviderKeyState>>;

/** Kling is only there for whoever still has to delete its keys. */
const isHidden = (id: string, state: ProviderKeyState) =>
  id === 'google-vertex' || (id === 'kling' && state.status !== 'valid');

/** The providers to list: connected ones first, and of those the newest connection first. */
export function listProviders(states: Providers) {
  const rank = ({ id }: ProviderDefinition) =>
    states[id]?.status === 'valid' ? (states[id].connectedAt ?? 0) : -1;
  return PROVIDERS.filter(({ id }) => states[id] && !isHidden(id, states[id])).sort(
    (one, other) => rank(other) - rank(one),
  );
}

export const isReadyToCheck = (
  { keyFields }: ProviderDefinition,
  { keyValues, status, apiKeyValidating }: ProviderKeyState,
) =>
  status !== 'validating' &&
  !apiKeyValidating &&
  keyFields.every(({ key }) => keyValues[key]?.trim());

/** Describes an xAI account, such as "SuperGrok · ada@example.com · 63% remaining". */
export function describeXaiAccount({ usage, accountEmail }: ProviderKeyState) {
  const used = usage?.weeklyUsedPercent;
  const left = typeof used === 'number' && `${Math.round(100 - used)}% remaining`;
  return [usage?.plan || 'SuperGrok', accountEmail, left].filter(Boolean).join(' · ');
}

const MODELS = [
  ...OFFERED_IMAGE_MODELS.map(({ id, name, provider }) => ({
    id,
    name,
    provider,
    type: 'Image' as const,
  })),
  ...OFFERED_VIDEO_MODELS.map(({ id, name, provider }) => ({
    id,
    name,
    provider,
    type: 'Video' as const,
  })),
];

export type ListedModel = (typeof MODELS)[number];

export const modelsOf = (providerId: string) =>
  MODELS.filter(({ provider }) => provider === providerId);
