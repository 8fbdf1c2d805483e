/*
 * Orders edits and extensions of three clips from the served models that offer them, and compares
 * what the service gets with the tables below. For each pair, `place` builds a canvas, `orderNode`
 * turns it into a request, `captureOrder` into the order, and `readOrder` reduces that to the four
 * fields of `Told`.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Fields, fieldsOf } from '../shared/fields.ts';
import { VIDEO_MODELS } from '../shared/providers.ts';
import { EMPTY_DOCUMENT } from '../src/document/document.ts';
import { createCanvas } from '../src/document/store.ts';
import { captureOrder, isServed, MEDIA, makeFilm } from './kit/captured-orders.ts';
import { makeNode } from './kit/make-node.ts';
import { orderNode } from './kit/press-generate.ts';

beforeAll(() => {
  for (const level of ['error', 'warn', 'log', 'debug'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});
afterAll(() => vi.restoreAllMocks());

const UPRIGHT = { width: 720, height: 1280, seconds: 8.04 };
const SHORT_SQUARE = { width: 480, height: 480, seconds: 2.6 };
const LONG_WIDE = { width: 1920, height: 1080, seconds: 23.9 };
/**
 * The lists in the tables follow this order: in `[8, 4, REFUSED]`, the 4 belongs to the clip of
 * 2.6 seconds.
 */
const CLIPS = [UPRIGHT, SHORT_SQUARE, LONG_WIDE];

/**
 * The settings that a service must get. A list has a value for each clip. Missing ones must not be
 * sent.
 */
interface Told {
  task?: string;
  shape?: string | string[];
  /**
   * Services differ in type as well as in value: `8`, `'8'`, `'6s'` and `'auto'` all occur.
   */
  length?: unknown;
  /** The end of the part to edit, in seconds. */
  until?: unknown;
}
/**
 * An order that is refused has no settings. Either there is no request and the comparison is
 * skipped, or the order is empty and reads as `{}`, which `toEqual` takes as equal to undefined
 * fields.
 */
const REFUSED = undefined;

/** The expected settings of edits and extensions, by model. The first match counts. */
const EDITS: [models: RegExp, told: Told][] = [
  [/^fal-seedance/, { task: 'editing', shape: 'auto', length: 'auto' }],
  [/^kie-seedance/, { task: 'edit', shape: 'adaptive', length: -1 }],
  [/^pika-seedance/, { shape: 'adaptive', length: 'auto' }],
  [/^runware-seedance/, { length: 'auto' }],
  [/^kie-minimax/, { shape: ['9:16', '1:1'], length: [8, 4, REFUSED] }],
  [/^runware-minimax/, { shape: ['1440x2560', '1920x1920'], length: [8, 5, REFUSED] }],
  [/minimax/, { shape: ['9:16', '1:1'], length: [8, 5, REFUSED] }],
  [/^kie-gemini/, { shape: ['9:16', '16:9'], length: ['8', '6', REFUSED], until: [8, 3] }],
  [/^(?:fal|pika|runware)-gemini/, {}],
  [/gemini/, { task: 'edit' }],
];
/**
 * The length of each clip and the 6 seconds that `place` asks for, rounded: 8.04 + 6 gives 14, 2.6
 * + 6 gives 9, and 23.9 + 6 gives 30.
 */
const IN_ALL = [14, 9, 30];
/**
 * As in the edits, the row for one provider has to stand before the general one: `/flux/` would
 * also match the models of `/^runware-flux/`.
 */
const EXTENSIONS: typeof EDITS = [
  [/^fal-seedance/, { task: 'extension', shape: 'auto', length: IN_ALL.map(String) }],
  [/^kie-seedance/, { task: 'extend', shape: 'adaptive', length: IN_ALL }],
  [/^pika-seedance/, { shape: 'adaptive', length: IN_ALL }],
  [/^runware-seedance/, { length: IN_ALL }],
  [/^runware-flux/, { shape: ['704x1280', '960x960', '1280x704'], length: 6 }],
  [/flux/, { shape: 'auto', length: 6 }],
  [/^runware-gemini/, { length: 6 }],
  [/gemini/, { task: 'extend', length: '6s' }],
];

/** Creates a node that edits or extends a clip, with settings from before the clip was connected. */
function place(modelId: string, clip: (typeof CLIPS)[number], videoMode?: 'video-edit') {
  const source = makeNode('source', 'Video', {
    resultUrl: makeFilm(clip),
    resultAspectRatio: `${clip.width}/${clip.height}`,
  });
  // No clip has the shape 21:9, so finding it in an order would show that the old setting had won
  // over the clip. Without a `videoMode`, the connected clip is extended.
  const settings = { aspectRatio: '21:9', resolution: '720p', videoDuration: 6, videoMode };
  const node = makeNode('node', 'Video', { prompt: 'A fox', model: modelId, ...settings });
  const canvas = createCanvas();
  const nodes = [source, { ...node, parentIds: [source.id] }];
  canvas.open({ ...EMPTY_DOCUMENT, nodes }, { workflowId: 'project', revision: 1 });
  return canvas;
}

/** The fields of an order from all levels. */
const flatten = (value: unknown): Fields =>
  Object.entries(fieldsOf(value)).reduce<Fields>(
    (all, [name, one]) =>
      Object.assign(all, one && typeof one === 'object' ? flatten(one) : { [name]: one }),
    {},
  );

function readOrder(order: string): Told {
  if (!order) return {};
  // The order is a JSON array whose second item is itself JSON text, hence the two parses.
  // Flattening then finds `duration` at whatever depth a service wants it.
  const fields = flatten(JSON.parse(JSON.parse(order)[1]));
  // `aspect_ratio` counts only where there is no `ratio`, and a width and height go before both,
  // as in `1440x2560`.
  const { width, height, aspect_ratio, ratio = aspect_ratio, omni_reference_task_type } = fields;
  return {
    task: (fields.task ?? omni_reference_task_type) as string | undefined,
    shape: (width ? `${width}x${height}` : ratio) as string | undefined,
    length: fields.duration,
    until: fields.ends,
  };
}

test.each([
  ['edited', 'video-edit', EDITS],
  ['extended', undefined, EXTENSIONS],
] as const)('a clip that is %s keeps what the service lets it keep', async (_name, mode, table) => {
  let offered = 0;
  for (const { id, provider, ...model } of VIDEO_MODELS) {
    const isOffered = mode ? model.supportsVideoEdit : model.supportsVideoExtend;
    if (!isOffered || !isServed(provider)) continue;
    for (const [index, clip] of CLIPS.entries()) {
      const [request] = await orderNode(place(id, clip, mode), async () => MEDIA.Image);
      // The window has refused this order.
      if (!request) continue;
      offered += 1;
      // A model without a row is expected to send none of the four settings, just like one whose
      // row is `{}`.
      const [, told = {}] = table.find(([models]) => models.test(id)) ?? [];
      // For the second clip, the row of `kie-gemini` becomes shape `16:9`, length `'6'` and until
      // 3. A list that is too short gives undefined.
      const expected = Object.entries(told).map(([field, value]) => [
        field,
        Array.isArray(value) ? value[index] : value,
      ]);
      expect(readOrder(await captureOrder(request!)), `${id} ${clip.width}x${clip.height}`).toEqual(
        Object.fromEntries(expected),
      );
    }
  }
  // Refused orders are skipped above, so without this count a run in which all were refused would
  // pass.
  expect(offered).toBeGreaterThan(20);
});
