import { useMemo } from 'react';
import type { ModelTagEntry } from '../../shared/model-tags.ts';
import { IMAGE_MODELS, VIDEO_MODELS } from '../../shared/providers.ts';
import { getActiveModelIds, useActiveModelIds } from '../models/available-models.ts';

const all: readonly ModelTagEntry[] = [
  ...IMAGE_MODELS.map((model) => ({ ...model, kind: 'image' as const })),
  ...VIDEO_MODELS.map((model) => ({ ...model, kind: 'video' as const })),
];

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
  return useMemo(() => tagsOf(active), [active]);
}

export const getModelTags = () => tagsOf(getActiveModelIds());
