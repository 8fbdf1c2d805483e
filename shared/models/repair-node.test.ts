/*
 * Checks `repairNode`, which takes a node, its inputs and the set of active model ids, and returns
 * a patch, or undefined if nothing has to change. The broad test applies each patch and repairs
 * again, so a repair must settle in one step. The others pin single patches, in which
 * `choice.settings` holds the values that were replaced, in the form that `asChosen` reads back.
 */
import { expect, test } from 'vitest';
import { ALL_MODEL_IDS, findVideoModel, IMAGE_MODELS, VIDEO_MODELS } from '../providers.ts';
import type { NodeType } from '../workflow-node.ts';
import type { NodeFeed } from './node-feed.ts';
import { repairNode } from './repair-node.ts';
import { resolveVideoMode } from './video-mode.ts';

const all = new Set(ALL_MODEL_IDS);
/**
 * Unlike `feedFrom`, this adds a ratio of 4:3 as soon as there is an input. `fields` comes last
 * and so overrides what was derived.
 */
const feed = (types: readonly NodeType[], fields: Partial<NodeFeed> = {}): NodeFeed => ({
  mode: resolveVideoMode({ connectedNodes: types.map((type) => ({ type })) }),
  inputs: types.map((type, i) => ({ id: `${i}`, type })),
  ratio: types.length > 0 ? 4 / 3 : undefined,
  ...fields,
});

/**
 * Nodes can hold an alias instead of the id, so both must be repairable.
 */
const namesOf = ({ id, aliases = [] }: { id: string; aliases?: string[] }) => [id, ...aliases];

const FEEDS: NodeType[][] = [
  [],
  ['Image'],
  ['Image', 'Image'],
  ['Image', 'Image', 'Image'],
  ['Video'],
  ['Video', 'Image'],
  ['Image', 'Audio'],
] as NodeType[][];

test('whatever is put right once can run, with every model and every kind of input', () => {
  const odd = { aspectRatio: 'wide', resolution: '9K', imageQuality: 'best', videoDuration: 99 };
  for (const types of FEEDS) {
    for (const id of [...IMAGE_MODELS, ...VIDEO_MODELS].flatMap(namesOf)) {
      const type = findVideoModel(id) ? 'Video' : 'Image';
      const node = { type, model: id, ...odd } as const;
      // The empty set covers the case that no model is active, where there is nothing to switch
      // to.
      for (const active of [all, new Set<string>()]) {
        const patch = repairNode(node, feed(types), active);
        // The patch may be undefined, and spreading that changes nothing. Otherwise its `choice`
        // goes along, so remembering the old values must not cause another change.
        const again = repairNode({ ...node, ...patch }, feed(types), active);
        expect(again, `${id} ${types}`).toBeUndefined();
      }
    }
  }
});

test('a larger size of Veo leaves its full length only', () => {
  const node = { type: 'Video', model: 'veo-3.1', aspectRatio: '16:9', videoDuration: 4 } as const;
  expect(repairNode({ ...node, resolution: '720p' }, feed([]), all)).toBeUndefined();
  // Only the duration gives way: 4K stays, 4 s becomes 8 s, and the 4 is remembered. The
  // resolution was not replaced, so it is missing from `choice`.
  expect(repairNode({ ...node, resolution: '4K' }, feed([]), all)).toEqual({
    videoDuration: 8,
    choice: { settings: { videoDuration: 4 } },
  });
});

test('what the model knows nothing of is left out of the request', () => {
  const settings = { webSearch: true, thinkingLevel: 'high' } as const;
  const size = { aspectRatio: '1:1', resolution: '1K' };
  const picture = { type: 'Image', ...size, ...settings, variationCount: 1 } as const;
  // Only the model differs between the calls, so each difference in the patches comes from what
  // that model supports.
  const repair = (model: string) => repairNode({ ...picture, model }, feed([]), all);
  expect(repair('gemini-flash')).toBeUndefined();
  // The panel shows the first level where none was chosen.
  expect(
    repairNode({ ...picture, model: 'gemini-flash', thinkingLevel: undefined }, feed([]), all),
  ).toMatchObject({ thinkingLevel: 'low' });
  // The thinking level is not remembered here, because this model takes it and it stays on the
  // node.
  expect(repair('gemini-flash-lite')).toEqual({
    webSearch: undefined,
    choice: { settings: { webSearch: true } },
  });
  expect(repair('morlavex-nano-banana-2')).toEqual({
    webSearch: undefined,
    thinkingLevel: undefined,
    choice: { settings: { webSearch: true, thinkingLevel: 'high' } },
  });
});

test.each([
  ['Image', 'gpt-image-2', 'morlavex-nano-banana-2', '1K'],
  ['Video', 'veo-3.1', 'morlavex-gemini-omni-1.1', '720p'],
  ['Video', 'veo-3.1', 'fal-wan-3', '720p'],
] as const)(
  '%s: "Auto" of %s becomes no smallest size of %s, but %s',
  (type, from, to, expected) => {
    // Only `to` is active, so the node has to leave `from`. In `snapOption`, "Auto" counts as a
    // height of 800: by proportion, 720p is 0.11 away, 1K 0.25 and a size of 512 already 0.45.
    const node = { type, model: from, resolution: 'Auto', aspectRatio: '1:1' } as const;
    expect(repairNode(node, feed([]), new Set([to]))).toMatchObject({ resolution: expected });
  },
);
