/*
 * Checks the sentence that names who is charged for a set of models.
 */
import { expect, test } from 'vitest';
import { useProviderStatuses } from '../providers/provider-status.ts';
import { describePayers } from './payers.ts';

test('each account that is charged is named, and of the two at xAI the chosen one', () => {
  const models = [
    'morlavex-nano-banana-2',
    'fal-nano-banana-2',
    'fal-gpt-image-2',
    'grok-imagine-image-2.0',
  ];
  expect(describePayers(models.slice(0, 1))).toBe('Charged to your Morlavex account.');
  // Two of the four models run on Fal AI, but its key is named once because the accounts pass
  // through a set.
  expect(describePayers(models)).toBe(
    'Charged to your Morlavex account, your own Fal AI key, and your own xAI key.',
  );
  const xai = { status: 'valid', keyValues: {}, authMethod: 'supergrok' } as const;
  // The store is shared, so this has to follow the check that expects an xAI key.
  useProviderStatuses.setState({ xai });
  expect(describePayers(models.slice(3))).toBe('Charged to your own SuperGrok subscription.');
});
