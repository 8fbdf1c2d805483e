import { type ModelTagEntry, scoreModelTagMatch } from '../../../shared/model-tags.ts';
import { MORLAVEX_PROVIDER_ID } from '../../../shared/morlavex-managed-models.ts';
import { normalizeSearchText } from '../../../shared/search-text.ts';
import type { Size } from '../../document/places/viewport.ts';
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

const MARGIN = 8;
const GAP = 6;

/** The menu's place below its button, or above it where there is more room. It never covers the button. */
export function placePicker(button: { left: number; top: number; bottom: number }, window: Size) {
  const width = Math.min(260, window.width - 2 * MARGIN);
  const height = Math.min(300, window.height - 2 * MARGIN);
  const below = window.height - MARGIN - button.bottom - GAP;
  const above = button.top - GAP - MARGIN;
  const isBelow = below >= height || below >= above;
  return {
    width,
    maxHeight: Math.min(height, isBelow ? below : above),
    left: Math.max(MARGIN, Math.min(button.left, window.width - 268)),
    // Above the button, the menu is placed by its bottom edge, so that a short list touches the button.
    ...(isBelow ? { top: button.bottom + GAP } : { bottom: window.height - button.top + GAP }),
  };
}
