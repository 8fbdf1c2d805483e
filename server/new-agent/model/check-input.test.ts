/*
 * Feeds tool inputs as a model might write them through `checkInput`, with the schemas from
 * `getNewAgentAISDKTools`. The first table expects mended data, the second a refusal whose message
 * names the offending field.
 */
import { expect, test } from 'vitest';
import { getNewAgentAISDKTools } from '../tools/tool-contract.ts';
import { checkInput } from './check-input.ts';

const tools = getNewAgentAISDKTools();
const clip = { clientRef: 'clip', type: 'Video', position: { x: 5, y: 0 } };
const settings = { videoDuration: 8, generateAudio: false };
const targets = [{ nodeId: 'a' }];

test.each([
  [
    'values written as text',
    'createNodes',
    {
      nodes: [
        {
          ...clip,
          position: { x: '5', y: 0 },
          settings: { videoDuration: '8', generateAudio: 'False' },
        },
      ],
    },
    { nodes: [{ ...clip, settings }] },
  ],
  [
    'a list written as text, with such values in it',
    'createNodes',
    {
      nodes: JSON.stringify([{ ...clip, settings: { ...settings, videoDuration: '8' } }]),
    },
    { nodes: [{ ...clip, settings }] },
  ],
  [
    'fields without a value, also those of other nodes',
    'createNodes',
    {
      nodes: [
        {
          ...clip,
          title: null,
          referenceAssetId: '',
          settings: { ...settings, webSearch: null, trimStart: null, imageModel: '' },
        },
      ],
    },
    { nodes: [{ ...clip, settings }] },
  ],
  [
    'a choice among numbers',
    'updateNodes',
    { updates: [{ nodeType: 'Image', target: targets[0], patch: { variationCount: '2' } }] },
    { updates: [{ nodeType: 'Image', target: targets[0], patch: { variationCount: 2 } }] },
  ],
  [
    'a name beside an empty id',
    'queueNodes',
    { targets: [{ nodeId: '', clientRef: 'clip' }], mode: 'targets_only', autoStart: 'true' },
    { targets: [{ clientRef: 'clip' }], mode: 'targets_only', autoStart: true },
  ],
] as const)('reads %s as what is meant', (_, tool, written, meant) => {
  // `data` is undefined after a refusal, so a refused input fails here too. The list written as
  // text takes two rounds: the first turns the text into a list, and the second finds the '8'
  // inside it and reads it as 8.
  expect(checkInput(tools[tool].inputSchema, written).data).toEqual(meant);
});

test.each([
  ['a length in words', { updates: [update({ videoDuration: 'eight' })] }, /videoDuration/],
  ['a setting that clips lack', { updates: [update({ variationCount: 2 })] }, /variationCount/],
  ['no change', { updates: null }, /updates/],
])('still refuses %s, in the words for what was written', (_, written, reason) => {
  // Mending happens on a copy. This snapshot shows whether the caller's own input was changed.
  const before = structuredClone(written);
  // The error comes from the check before any mending. With `updates: null`, mending deletes the
  // field, but the message still concerns the null that was written.
  expect(checkInput(tools.updateNodes.inputSchema, written).error?.message).toMatch(reason);
  expect(written).toEqual(before);
});

/**
 * The node type is Video, so `variationCount` is refused here although the Image update above
 * accepts it.
 */
function update(patch: object) {
  return { nodeType: 'Video', target: { nodeId: 'a' }, patch };
}
