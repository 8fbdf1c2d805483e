import { PROVIDERS } from '../../shared/providers.ts';

/** As lists of models name a provider. */
export const labelOfProvider = (id: string) =>
  PROVIDERS.find((provider) => provider.id === id)?.name ??
  id.replace(/[-_]/g, ' ').replace(/(^|\s)\S/g, (letter) => letter.toUpperCase());

type Named = { name: string; provider: string };

/** The provider of a model that reads like another one of the list. */
export const providerToTell = (model: Named, models: readonly Named[]) =>
  models.some(({ name, provider }) => name === model.name && provider !== model.provider)
    ? labelOfProvider(model.provider)
    : undefined;

/** The model's name, told apart from the others of the list. */
export function nameAmong(model: Named, models: readonly Named[]) {
  const provider = providerToTell(model, models);
  return provider ? `${model.name} (${provider})` : model.name;
}
