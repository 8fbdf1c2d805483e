/*
 * Filters and ranks models for a search. Models of a provider known to be invalid are dropped, the
 * others are scored against the query, and those without a score fall out. Equal scores are
 * settled by a valid provider, then by a recommendation, then by provider and name in alphabetical
 * order.
 */
import { type ModelTagEntry, scoreModelTagMatch } from '../../../shared/model-tags.ts';
import { MORLAVEX_PROVIDER_ID } from '../../../shared/morlavex-managed-models.ts';
import { normalizeSearchText } from '../../../shared/search-text.ts';
import { labelOfProvider } from '../../models/provider-labels.ts';
import type { SelectionModel } from '../../models/selection-models.ts';

type ProviderStates = Readonly<Record<string, { status: string }>>;

/**
 * The models that match the search. The best one is the first, which Enter chooses: the one with this very
 * name, if there is one.
 */
export function listModels(
  models: readonly SelectionModel[],
  query: string,
  providers: ProviderStates,
): SelectionModel[] {
  // One provider counts as valid without a status. Another one without a status stays in the list,
  // but after valid ones of equal score.
  const isValid = (provider: string) =>
    provider === MORLAVEX_PROVIDER_ID || providers[provider]?.status === 'valid';
  const fullName = ({ provider, name }: ModelTagEntry) => `${provider} ${name}`;
  const words = normalizeSearchText(query);
  const isNamed = ({ provider, name }: ModelTagEntry) =>
    [name, `${name} ${labelOfProvider(provider)}`].some(
      (known) => normalizeSearchText(known) === words,
    );
  return models
    .filter(({ model }) => providers[model.provider]?.status !== 'invalid')
    .flatMap((choice) => {
      const entry: ModelTagEntry = { ...choice.model, kind: choice.kind };
      // Lower scores come first, and -1 marks an exact name, with or without the provider's label.
      const score = isNamed(entry) ? -1 : scoreModelTagMatch(entry, query.trim());
      return score === undefined ? [] : { choice, entry, score };
    })
    .sort(
      (a, b) =>
        a.score - b.score ||
        Number(isValid(b.entry.provider)) - Number(isValid(a.entry.provider)) ||
        Number(Boolean(b.entry.recommended)) - Number(Boolean(a.entry.recommended)) ||
        fullName(a.entry).localeCompare(fullName(b.entry)),
    )
    .map(({ choice }) => choice);
}
