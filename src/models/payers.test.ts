import { expect, test } from 'vitest';
import { makeNode } from '../../tests/kit/make-node.ts';
import { useProviderStatuses } from '../providers/provider-status.ts';
import { describePayers } from './payers.ts';

const nodeWith = (imageModel: string) => makeNode(imageModel, 'Image', { imageModel });

test('each account that is charged is named, and of the two at xAI the chosen one', () => {
  const models = ['morlavex-nano-banana-2', 'fal-nano-banana-2', 'fal-gpt-image-2'];
  const nodes = [...models, 'grok-imagine-image-2.0'].map(nodeWith);
  expect(describePayers(nodes.slice(0, 1))).toBe('Charged to your Morlavex account.');
  expect(describePayers(nodes)).toBe(
    'Charged to your Morlavex account, your own Fal AI key, and your own xAI key.',
  );
  const xai = { status: 'valid', keyValues: {}, authMethod: 'supergrok' } as const;
  useProviderStatuses.setState({ xai });
  expect(describePayers(nodes.slice(3))).toBe('Charged to your own SuperGrok subscription.');
});
