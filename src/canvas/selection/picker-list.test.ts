/*
 * Checks, for the models that can be listed for images and videos, that typing a name puts its
 * model first.
 */
import { expect, test } from 'vitest';
import { uniqueModelName } from '../../models/provider-labels.ts';
import { listSelectionModels } from '../../models/selection-models.ts';
import { listModels } from './picker-list.ts';

test('whoever types the name of a model and presses Enter gets that model', () => {
  const models = listSelectionModels({ image: true, video: true });
  const all = models.map(({ model }) => model);
  for (const { model } of models) {
    // The leading space and the lower case must not matter.
    const [byName] = listModels(models, ` ${model.name.toLowerCase()}`, {});
    expect(byName?.model.name).toBe(model.name);
    // Models may share a plain name, so only the unique one has to lead to this very model.
    const [byWholeName] = listModels(models, uniqueModelName(model, all), {});
    expect(byWholeName?.model).toBe(model);
  }
});
