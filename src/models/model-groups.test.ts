/*
 * Checks how models are grouped by provider, how provider ids become labels, and what is read from
 * stored favourites.
 */
import { expect, test, vi } from 'vitest';
import { IMAGE_MODELS } from '../../shared/providers.ts';
import { groupModels, readFavoriteModels } from './model-groups.ts';
import { labelOfProvider } from './provider-labels.ts';

test('models stand under their providers; Google Vertex has no group', () => {
  const groups = groupModels(IMAGE_MODELS);
  expect(groups.slice(0, 4).map(([provider]) => provider)).toEqual([
    'pika',
    'morlavex',
    'openai',
    'google',
  ]);
  expect(groups.some(([provider]) => provider === 'google-vertex')).toBe(false);
  // Capitalising alone would give "Xai", so "xAI" has to come from the provider list. The second
  // id shows the fallback.
  expect(['xai', 'some_new-lab'].map(labelOfProvider)).toEqual(['xAI', 'Some New Lab']);
});

// Inside a list only the strings survive. An object, broken JSON or a missing value gives an empty
// set.
test.each([
  ['["a", 1, "b"]', ['a', 'b']],
  ['{"a": 1}', []],
  ['broken', []],
  [null, []],
])('favourites stored as %s', (stored, expected) => {
  vi.stubGlobal('localStorage', { getItem: () => stored });
  expect([...readFavoriteModels()]).toEqual(expected);
});
