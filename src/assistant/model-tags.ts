/*
 * Turns the offered image and video models into tag entries and keeps those whose id is active.
 * Components use the hook, which follows changes; other code asks for the list at that moment.
 */
import { useMemo } from 'react';
import type { ModelTagEntry } from '../../shared/model-tags.ts';
import { OFFERED_IMAGE_MODELS, OFFERED_VIDEO_MODELS } from '../../shared/providers.ts';
import { getActiveModelIds } from '../models/active-models.ts';
import { useActiveModelIds } from '../models/available-models.ts';

const all: readonly ModelTagEntry[] = [
  ...OFFERED_IMAGE_MODELS.map((model) => ({ ...model, kind: 'image' as const })),
  ...OFFERED_VIDEO_MODELS.map((model) => ({ ...model, kind: 'video' as const })),
];

/**
 * Copies only the fields of a tag. Each entry is marked valid because the inactive ones are
 * already filtered out.
 */
const tagsOf = (active: ReadonlySet<string>): ModelTagEntry[] =>
  all
    .filter(({ id }) => active.has(id))
    .map(({ id, name, provider, kind, aliases, recommended }) => ({
      id,
      name,
      provider,
      kind,
      aliases,
      recommended,
      providerValid: true,
    }));

/** The models that a message can refer to: those that are available for generating. */
export function useModelTags() {
  const active = useActiveModelIds();
  // The list stays the same object until the set of active ids changes, so it can serve as a
  // dependency.
  return useMemo(() => tagsOf(active), [active]);
}

export const getModelTags = () => tagsOf(getActiveModelIds());
