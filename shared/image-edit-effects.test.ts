/*
 * Pins the numbers that the shaders get for given editor settings: first the neutral state, then
 * single dials, then a filter with its strength. The cases go through getImageEffectsUniforms, and
 * toMatchObject compares just the named values, so the other uniforms stay unchecked there.
 */
import { expect, test } from 'vitest';
import {
  createDefaultImageEffectsState,
  getImageEffectsUniforms,
  type ImageEffectsState,
} from './image-edit-effects.ts';

const withAdjustments = (adjustments: Record<string, unknown>) =>
  getImageEffectsUniforms({ adjustments } as never);

test('nothing chosen changes nothing', () => {
  const values = Object.values(getImageEffectsUniforms(createDefaultImageEffectsState()));
  // 33 is 16 uniforms for the dials, 16 for the filter, and filterMix, so a new uniform raises it
  // by two.
  expect(values).toEqual(Array.from({ length: 33 }, () => 0));
  expect(getImageEffectsUniforms()).toEqual(
    getImageEffectsUniforms(createDefaultImageEffectsState()),
  );
});

test.each([
  [{ exposure: 100 }, { exposure: 2 }],
  [{ exposure: -35 }, { exposure: -0.7 }],
  [{ exposure: 250 }, { exposure: 2 }],
  [{ exposure: 'bright' }, { exposure: 0 }],
  [{ contrast: -100 }, { contrast: -0.8 }],
  [{ 'black-point': 50 }, { blackPoint: 0.4 }],
  [{ sharpness: -40 }, { sharpness: 0 }],
  [{ 'noise-reduction': 33 }, { noiseReduction: 0.33 }],
])('%o sends %o', (adjustments, uniforms) => {
  expect(withAdjustments(adjustments)).toMatchObject(uniforms);
});

test('a look is mixed in as strongly as was chosen for it', () => {
  const state: ImageEffectsState = {
    ...createDefaultImageEffectsState(),
    activeFilter: 'noir',
  };
  state.filterIntensities.noir = 40;
  state.adjustments.contrast = 50;
  // The filter's own numbers stay whole at strength 40; just filterMix drops to 0.4.
  const noir = { filterMix: 0.4, filterContrast: 0.58, filterBlackPoint: 0.3, filterGrayscale: 1 };
  expect(getImageEffectsUniforms(state)).toMatchObject({ ...noir, contrast: 0.4 });
  expect(getImageEffectsUniforms(state, { omitAdjustment: 'contrast' })).toMatchObject({
    ...noir,
    contrast: 0,
  });
  expect(getImageEffectsUniforms(state, { omitFilter: true })).toMatchObject({
    filterMix: 0,
    filterContrast: 0,
    contrast: 0.4,
  });
  expect(getImageEffectsUniforms({ activeFilter: 'noir' }).filterMix).toBe(1);
  // Plain objects inherit a constructor property, so a lookup without an own-key check would find
  // a recipe here and give a mix of 1.
  expect(getImageEffectsUniforms({ activeFilter: 'constructor' as never }).filterMix).toBe(0);
});
