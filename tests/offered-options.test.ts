/*
 * Checks that a choice which is offered really changes the order that goes out, be it offered in a
 * node's panel, for a selection, to Morly or to outside agents. Mostly this is done by counting:
 * each choice is turned into the text of its order, the texts go into a set, and the set must be
 * as large as the list of choices. The canvas tests put a node among finished inputs, press
 * generate and capture the request; the agents' tests build theirs from the advertised
 * capabilities. The selection test instead compares the model in the request with the one chosen.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { OFFERED_MODELS } from '../server/mcp/tools/generation-models.ts';
import { buildRequest } from '../server/mcp/tools/quick-dispatch.ts';
import { checkParameters, type QuickParameters } from '../server/mcp/tools/quick-parameters.ts';
import { pickModelSettings } from '../shared/generation-settings.ts';
import { getNodeModelId } from '../shared/models/model-settings.ts';
import { withNewChoice } from '../shared/models/node-choice.ts';
import { getOrderOptions } from '../shared/models/orders.ts';
import { getVideoOptions } from '../shared/models/video-choices.ts';
import { IMAGE_MODELS, PROVIDERS, VIDEO_MODELS } from '../shared/providers.ts';
import type { NodePatch, VideoMode, WorkflowNode } from '../shared/workflow-node.ts';
import { buildCanvasCapabilities } from '../src/agents/canvas-capabilities.ts';
import {
  chooseSelectionModel,
  offerSelectionModels,
} from '../src/canvas/actions/choose-selection-model.ts';
import { EMPTY_DOCUMENT } from '../src/document/document.ts';
import { getNodeFeed } from '../src/document/inputs/node-feed.ts';
import { indexNodes } from '../src/document/node-index.ts';
import { type Canvas, createCanvas, canvas as wholeCanvas } from '../src/document/store.ts';
import { apply } from '../src/document/transactions/testing.ts';
import { useProviderStatuses } from '../src/providers/provider-status.ts';
import { captureOrder, isServed, MEDIA, OTHER_MEDIA } from './kit/captured-orders.ts';
import { makeNode } from './kit/make-node.ts';
import { active, orderNode, pressGenerate } from './kit/press-generate.ts';
import { triedValues } from './kit/tried-values.ts';

// The spies stay for the whole file, so a run that goes wrong shows itself by the assertions and
// their messages, not by the console.
beforeAll(() => {
  for (const level of ['error', 'warn', 'log', 'debug'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});
afterAll(() => vi.restoreAllMocks());

type Input = keyof typeof MEDIA;

/** The node on a canvas, made from finished nodes of these types. */
function place(node: WorkflowNode, inputs: readonly Input[], changed?: number) {
  // With inputs Image and Video and a changed of 1, the video gets the other sample while the
  // picture stays the same. Without a changed index all inputs use the usual samples.
  const parents = inputs.map((type, i) => {
    const resultUrl = (i === changed ? OTHER_MEDIA : MEDIA)[type];
    return makeNode(`${i}`, type, { resultUrl, resultAspectRatio: '4/3' });
  });
  const canvas = createCanvas();
  // The parents are named by their index and listed in the order of the inputs, replacing whatever
  // parents the node had.
  const nodes = [...parents, { ...node, parentIds: parents.map(({ id }) => id) }];
  canvas.open({ ...EMPTY_DOCUMENT, nodes }, { workflowId: 'project', revision: 1 });
  return canvas;
}

/**
 * Stands in for reading a frame from a clip. Each sample video has its own picture, so a swapped
 * video still shows in an order that carries only its last frame.
 */
const extractLastVideoFrame = async ({ resultUrl }: WorkflowNode) =>
  (resultUrl === OTHER_MEDIA.Video ? OTHER_MEDIA : MEDIA).Image;

/**
 * Turns a name and its values into patches: "resolution" with 1K and 2K gives one patch for each.
 */
const each = (name: string, values: readonly unknown[]): NodePatch[] =>
  values.map((value) => ({ [name]: value }));

/** The controls of the node's panel, each with all that it can set. */
function controlsOf(canvas: Canvas, type: 'Image' | 'Video'): NodePatch[][] {
  const node = canvas.getNode('node')!;
  const feed = getNodeFeed(node, indexNodes(canvas.getState().nodes));
  const modelId = getNodeModelId(node);
  const settings = pickModelSettings(node);
  const options = Object.entries(getOrderOptions({ type, modelId, settings, feed }));
  const { model, fastMode } = getVideoOptions({ modelId, ...settings }, feed);
  // The fast variant is set through the model's alias and not through an option, so it gets a list
  // of its own. That list is empty for models without one.
  return [
    ...options.map(([name, choices]) => each(name, triedValues(choices))),
    each('videoModel', fastMode && model ? [model.id, fastMode.alias] : []),
  ];
}

/** "Auto" may come to the same as an option. */
const isAutomatic = ({ aspectRatio, resolution }: NodePatch) =>
  [aspectRatio, resolution].some((value) => value === 'Auto' || value === 'Adaptive');

test.each<{ type: 'Image' | 'Video'; inputs: Input[]; videoMode?: VideoMode }>([
  { type: 'Image', inputs: [] },
  { type: 'Image', inputs: ['Image'] },
  { type: 'Image', inputs: ['Image', 'Image'] },
  { type: 'Video', inputs: [] },
  { type: 'Video', inputs: ['Image'] },
  { type: 'Video', inputs: ['Image'], videoMode: 'reference' },
  { type: 'Video', inputs: ['Image', 'Image'] },
  { type: 'Video', inputs: ['Image', 'Image', 'Image'] },
  { type: 'Video', inputs: ['Video'] },
  { type: 'Video', inputs: ['Video'], videoMode: 'video-edit' },
  { type: 'Video', inputs: ['Image', 'Video'] },
  { type: 'Video', inputs: ['Image', 'Video', 'Audio'] },
])('$type from $inputs $videoMode: what is offered is sent', async (given) => {
  const { type, inputs, videoMode } = given;
  let offered = 0;
  for (const { id, provider } of type === 'Image' ? IMAGE_MODELS : VIDEO_MODELS) {
    // The first press lets the canvas settle which model it really uses for these inputs. The node
    // is then read back, and made idle so that it can be ordered again.
    const canvas = place(makeNode('node', type, { prompt: 'A fox', model: id, videoMode }), inputs);
    await pressGenerate(canvas, extractLastVideoFrame);
    const node: WorkflowNode = { ...canvas.getNode('node')!, status: 'idle' };
    // Another model has taken its place: it isn't offered here.
    if (getNodeModelId(node) !== id) continue;
    offered += 1;
    // Builds a new canvas for every order, so one option never carries over into the next. The
    // choice is laid over the settled node together with whatever else has to change with it.
    const orderWith = async (option: NodePatch, changed?: number) => {
      const requests = await pressGenerate(
        place({ ...node, ...withNewChoice(node, option) }, inputs, changed),
        extractLastVideoFrame,
      );
      const [request] = requests;
      expect(request, `${id} with ${JSON.stringify(option)}`).toBeDefined();
      // For providers that aren't served there is no captured order, so the request itself is
      // compared.
      const order = isServed(provider) ? await captureOrder(request!) : JSON.stringify(request);
      expect(order, `${id} with ${JSON.stringify(option)}`).not.toBe('');
      // The number of requests belongs to the text: an option that only sends the same order four
      // times instead of once still reads differently.
      return `${requests.length} ${order}`;
    };
    // Whatever differs below is the option's doing.
    const usual = await orderWith({});
    // The same order has to read the same twice. Anything random in it would make all options look
    // different and the counts below worthless.
    expect(await orderWith({})).toBe(usual);
    for (const index of inputs.keys()) {
      // A clip made without one of them would be a paid result of something else.
      expect(await orderWith({}, index), `${id} without input ${index + 1}`).not.toBe(usual);
    }
    for (const options of controlsOf(canvas, type)) {
      const told = new Set<string>();
      const telling = options.filter((option) => !isAutomatic(option));
      for (const option of telling) told.add(await orderWith(option));
      // Three resolutions of which two lead to the same order give a set of two, and the test
      // fails with the list in its message.
      expect(told.size, `${id}: ${JSON.stringify(telling)}`).toBe(telling.length);
    }
  }
  // Models that were replaced are skipped above; if that befell all of them, the loop would have
  // checked nothing.
  expect(offered).toBeGreaterThan(0);
});

test.each(['Image', 'Video'] as const)(
  'with several of type %s selected, the model that is offered is sent for each',
  async (type) => {
    // The canvas corrects its cards by what can be used: here everything.
    const valid = PROVIDERS.map(({ id }) => [id, { status: 'valid', keyValues: {} }]);
    useProviderStatuses.setState(Object.fromEntries(valid), true);
    const parents = ['p', 'q'].map((id) => makeNode(id, 'Image', { resultUrl: MEDIA.Image }));
    const node = makeNode('node', type, { prompt: 'A fox', parentIds: ['p'] });
    // One node has a single picture and the other has two, so a model offered for both must suit
    // either case.
    const fed = { ...node, id: 'fed', parentIds: ['p', 'q'] };
    const ids = [node.id, fed.id];
    const nodes = [...parents, node, fed];
    wholeCanvas.open({ ...EMPTY_DOCUMENT, nodes }, { workflowId: 'project', revision: 1 });
    const offered = offerSelectionModels(ids, active);
    expect(offered.length).toBeGreaterThan(0);
    for (const choice of offered) {
      // This canvas is the application's shared one, so it is opened afresh for each choice;
      // otherwise the model chosen before would still be set.
      wholeCanvas.open({ ...EMPTY_DOCUMENT, nodes }, { workflowId: 'project', revision: 1 });
      chooseSelectionModel(ids, choice, active);
      for (const id of ids) {
        const [request] = await pressGenerate(wholeCanvas, extractLastVideoFrame, id);
        // A request for a picture names its model in one field and one for a video in another, so
        // whichever is there is compared.
        expect(request?.imageModel ?? request?.videoModel, id).toBe(choice.model.id);
      }
    }
  },
);

/** Whoever can't see the window chooses from lists: each choice makes an order of its own. */
async function expectToldApart(
  what: string,
  choices: readonly object[],
  order: (choice: object) => Promise<string>,
) {
  const told = new Set<string>();
  // An empty list passes, as nothing told apart equals nothing offered. Callers can therefore hand
  // over a model's missing options as an empty list.
  const telling = choices.filter((choice) => !isAutomatic(choice));
  for (const choice of telling) told.add(await order(choice));
  expect(told.size, `${what}: ${JSON.stringify(telling)}`).toBe(telling.length);
}

/**
 * All the providers are named as validated, so that no model is missing from the offer for want of
 * a key.
 */
const capabilities = buildCanvasCapabilities({
  enabledModels: active,
  validatedProviderIds: ['morlavex', ...PROVIDERS.map(({ id }) => id)],
});

test.each([
  ['Image', 'imageModel', capabilities.imageModels],
  ['Video', 'videoModel', capabilities.videoModels],
] as const)(
  'what Morly is offered for type %s is sent as it was chosen',
  async (type, key, models) => {
    for (const model of models) {
      const { id, provider, aspectRatios = [], resolutions = [] } = model;
      const durations = 'durations' in model ? model.durations : undefined;
      if (!isServed(provider) || id.endsWith('-motion-control')) continue;
      // Only a model that says it can't start from text gets a picture; one without that field is
      // ordered without.
      const needsPicture = 'supportsTextToVideo' in model && !model.supportsTextToVideo;
      const order = async (choice: object) => {
        // Large clips of some models have one length only.
        const settings = { [key]: id, videoDuration: durations?.at(-1), ...choice };
        const entry = {
          clientRef: 'fox',
          type,
          prompt: 'A fox',
          position: { x: 0, y: 0 },
          settings,
        };
        // The node is created by the same kind of step that an agent would send. If the step is
        // refused there is no document, and its message explains the failure.
        const done = apply(EMPTY_DOCUMENT, [{ type: 'createNodes', nodes: [entry] }], {
          capabilities,
        });
        const [node] = done.document?.nodes ?? [];
        expect(node, `${id} ${JSON.stringify(choice)}: ${done.message}`).toBeDefined();
        // The id is fixed because the node is looked up by that name afterwards, also for its
        // error message.
        const canvas = place({ ...node!, id: 'node' }, needsPicture ? ['Image'] : []);
        const [request] = await orderNode(canvas, extractLastVideoFrame);
        expect(request, `${id}: ${canvas.getNode('node')?.errorMessage}`).toBeDefined();
        return captureOrder(request!);
      };
      // With a picture to start from, that may decide the shape.
      if (!needsPicture) await expectToldApart(id, each('aspectRatio', aspectRatios), order);
      await expectToldApart(id, each('resolution', resolutions), order);
      await expectToldApart(id, each('videoDuration', durations ?? []), order);
    }
  },
);

test('what outside agents are offered is sent as it was chosen', async () => {
  for (const model of OFFERED_MODELS) {
    const { id, type, provider = '', supportsTextToVideo } = model;
    if (!isServed(provider) || !model.quickGenerationSupported) continue;
    const needsPicture = supportsTextToVideo === false;
    const order = (settings: object) => {
      const parameters: QuickParameters = {
        type,
        modelId: id,
        prompt: 'A fox',
        nodeId: 'node',
        workflowId: 'project',
        jobId: 'job',
        settings,
        ...(needsPicture && { imageBase64: MEDIA.Image }),
      };
      // Its result isn't used, so it can object only by throwing. A choice that is offered but
      // refused would then fail the test here, before an order is built.
      checkParameters(parameters, model);
      return captureOrder(buildRequest(parameters));
    };
    if (!needsPicture)
      await expectToldApart(id, each('aspectRatio', model.aspectRatios ?? []), order);
    await expectToldApart(id, each('resolution', model.resolutions ?? []), order);
    await expectToldApart(
      id,
      (model.durations ?? []).map((duration) => ({ duration })),
      order,
    );
    // Where transparency is offered, on and off both have to leave their mark on the order.
    const transparency = model.supportsTransparentBackground ? [true, false] : [];
    await expectToldApart(id, each('transparentBackground', transparency), order);
    await expectToldApart(
      id,
      (model.supportsVariations ? [1, 2, 4] : []).map((variations) => ({ variations })),
      order,
    );
  }
});
