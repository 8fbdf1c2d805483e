import { PROVIDERS } from '../../shared/providers.ts';

/** The name of a provider in lists of models. */
export const labelOfProvider = (id: string) =>
  PROVIDERS.find((provider) => provider.id === id)?.name ??
  id.replace(/[-_]/g, ' ').replace(/(^|\s)\S/g, (letter) => letter.toUpperCase());

type Named = { name: string; provider: string };

/** The provider's name, if another provider in the list has a model of the same name. */
export const providerIfAmbiguous = (model: Named, models: readonly Named[]) =>
  models.some(({ name, provider }) => name === model.name && provider !== model.provider)
    ? labelOfProvider(model.provider)
    : undefined;

/** The model's name, with its provider if the list has another model of the same name. */
export function uniqueModelName(model: Named, models: readonly Named[]) {
  const provider = providerIfAmbiguous(model, models);
  return provider ? `${model.name} (${provider})` : model.name;
}
