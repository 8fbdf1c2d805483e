import { expect, test } from 'vitest';
import { restoreResultSettings } from './image-results.ts';

const carouselSettings = [
  { prompt: 'A fox', imageModel: 'gemini-pro' },
  { prompt: 'A bear', imageModel: 'gemini-flash' },
];

test.each([
  ['A fox', 'A bear'],
  ['', 'A bear'],
  ['A fox in the snow, at dusk', 'A fox in the snow, at dusk'],
])('with "%s" written, the picture of a bear is followed by "%s"', (prompt, next) => {
  const settings = restoreResultSettings({ prompt, carouselSettings }, 1);
  expect(settings).toEqual({ prompt: next, imageModel: 'gemini-flash' });
});

test('a picture without settings of its own changes nothing', () => {
  expect(restoreResultSettings({ prompt: 'A fox', carouselSettings }, 2)).toEqual({});
});
