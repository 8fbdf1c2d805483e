/*
 * Lets the app's own ordering code run on made-up canvases and compares the orders that leave it
 * with what a person was shown before. Storage, page, backend, saving and measuring are replaced,
 * and every order that reaches a replacement lands in the shared `requests` list. That list has to
 * be emptied after a canvas has been opened and before Generate is pressed, or orders of an
 * earlier round would be counted. The random tests draw everything from a seed, which their
 * messages repeat so that a failing round can be found again.
 */
import React, { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { beforeAll, expect, test, vi } from 'vitest';
import { Failure } from '../../shared/failure.ts';
import { GENERATION_SETTINGS, type SettingOf } from '../../shared/generation-settings.ts';
import {
  findCatalogModel,
  getNodeModelId,
  isVideoModel,
} from '../../shared/models/model-settings.ts';
import { getInheritedSettings, getOrderOptions } from '../../shared/models/orders.ts';
import { MORLAVEX_PROVIDER_ID } from '../../shared/morlavex-managed-models.ts';
import { IMAGE_MODELS, PROVIDERS, VIDEO_MODELS } from '../../shared/providers.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { chooseSeeds, createRandom, type Random } from '../../tests/kit/random.ts';
import { triedValues } from '../../tests/kit/tried-values.ts';
import { withRepairedSettings } from '../document/changes/find-repair.ts';
import { getNodeOrder } from '../document/changes/node-order.ts';
import { EMPTY_DOCUMENT } from '../document/document.ts';
import { mendNode, mendNodeAtRest } from '../document/mend-nodes.ts';
import { createBlankNode } from '../document/node-factory.ts';
import { canvas } from '../document/store.ts';
import { toImageSizeParameter } from '../generation/image-request.ts';
import { getActiveModelIds } from '../models/active-models.ts';
import { writeEnabledModelIds } from '../models/enabled-models.ts';
import { resetSessionModelMemory } from '../models/model-memory.ts';
import { describePayers } from '../models/payers.ts';
import { useProviderStatuses } from '../providers/provider-status.ts';
import { generateNode, generateNodes, generationQueue, queueNode } from '../queue/index.ts';
import { generateSelection } from './actions/generate-selection.ts';
import { GenerationFailure } from './cards/GenerationFailure.tsx';
import { NodeNotice } from './controls/NodeNotice.tsx';
import type { ActionEntry } from './menus/menu-entry.ts';
import { selectionEntries } from './menus/selection-entries.ts';

/** The strict stand-ins of the services. They need the backend's types, which aren't available here. */
interface CapturedOrders {
  MEDIA: Record<'Image' | 'Video' | 'Audio', string>;
  isServed(provider: string): boolean;
  /**
   * The tests take an empty text as a sign that the order didn't get through.
   */
  captureOrder(request: Record<string, unknown>): Promise<string>;
}
/**
 * TypeScript looks up a module only when import() holds a literal path. Through this constant the
 * result has no type of its own, and the interface above supplies one.
 */
const CAPTURED_ORDERS = '../../tests/kit/captured-orders.ts';
const { isServed, MEDIA, captureOrder }: CapturedOrders = await import(CAPTURED_ORDERS);

/**
 * vi.hoisted runs before the static imports, so a module that reads storage or the window while it
 * loads finds them. The list of orders is created here as well, so that the mocks below can reach
 * it.
 */
const { requests } = vi.hoisted(() => {
  for (const name of ['localStorage', 'sessionStorage']) {
    // Each storage has a map of its own, so a key in one is not seen in the other.
    const kept = new Map<string, string>();
    vi.stubGlobal(name, {
      getItem: (key: string) => kept.get(key) ?? null,
      setItem: (key: string, text: string) => kept.set(key, text),
      removeItem: (key: string) => kept.delete(key),
    });
  }
  const page = { innerWidth: 1000, innerHeight: 800 };
  // Real EventTargets let the app add and remove its listeners without a browser.
  vi.stubGlobal('window', Object.assign(new EventTarget(), page));
  // The canvas uses this class to check whether the person is typing.
  vi.stubGlobal('HTMLElement', class {});
  vi.stubGlobal(
    'document',
    Object.assign(new EventTarget(), {
      activeElement: null,
      querySelector: () => null,
      querySelectorAll: () => [],
    }),
  );
  return { requests: [] as Record<string, unknown>[] };
});

/**
 * Ends with a full stop because the random test demands that an error on a card ends like a
 * sentence.
 */
const REFUSAL = 'Nothing is made here.';
/**
 * Matches a command that ends in "image-generation" or "video-generation", and a path that ends in
 * "/generate-image" or "/generate-video", with or without a query. Whatever else is called is no
 * order and gets an empty answer.
 */
const isOrder = (name: string) =>
  /(?:image|video)-generation$|\/generate-(?:image|video)(?:\?|$)/.test(name);

/** The functions that receive the window's orders. None of them returns a result. */
const SURROUNDINGS = {
  desktop: {
    // The order is recorded before it is refused, so the tests see it although nothing is made.
    async invoke(name: string, request: string) {
      if (!isOrder(name)) return JSON.stringify({ ok: true, value: [] });
      requests.push(JSON.parse(request));
      return JSON.stringify({ ok: false, message: REFUSAL });
    },
  },
  browser: undefined,
};
// Replaces the way without the desktop bridge. It records into the same list and refuses with the
// same words, so one set of checks serves both surroundings.
vi.mock('../backend/browser/fetch-beside-page.ts', () => ({
  async fetchBesidePage(path: string, { body = '{}' }: { body?: string } = {}) {
    if (!isOrder(path)) return Response.json([]);
    requests.push(JSON.parse(body));
    return Response.json({ error: REFUSAL }, { status: 402 });
  },
}));
// Here the request arrives as an object rather than as JSON, and the refusal is thrown instead of
// returned.
vi.mock('../backend/browser/managed-generations.ts', () => ({
  async generateManaged(_type: string, request: Record<string, unknown>) {
    requests.push(request);
    throw new Failure(REFUSAL);
  },
}));
vi.mock('../ui/sounds/ui-cues.ts', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  playSuccessCue() {},
}));
/** Measuring results needs a browser, and so does extracting frames. */
vi.mock('../generation/measure-results.ts', () => ({
  createResultMeasurement: () => () => {},
  createVideoMeasurement: () => () => {},
}));
// MEDIA is read only when a frame is asked for. This factory is moved above the imports, where
// MEDIA has no value yet.
vi.mock('../generation/video-stills.ts', () => ({
  createVideoStills: () => ({ watch() {}, extractLastVideoFrame: async () => MEDIA.Image }),
}));
/** There is no view to move. */
vi.mock('./view/focus.ts', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  revealNodes() {},
  revealNewNodes() {},
}));
// Saving succeeds at once and no other version exists, so neither can hold an order back.
vi.mock('../workflow/index.ts', () => ({
  ensureWorkflowSaved: async () => 'project',
  project: {
    save: async () => {},
    lookForOtherVersion: async () => {},
    currentLook() {},
    isChangedElsewhere: () => false,
  },
}));

const { assistantTools } = await import('../agents/index.ts');
const { NODE_LIBRARY_ENTRIES } = await import('../workspace/node-library/entries.ts');
const { placeRecipe } = await import('../workspace/node-library/place-recipe.ts');
const { QueueHistory } = await import('../workspace/queue-panel/QueueStatusPanel.tsx');
const { GenerationApprovalCard } = await import('../assistant/chat/GenerationApprovalCard.tsx');

beforeAll(() => {
  for (const level of ['error', 'warn', 'log', 'debug'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});

const MODELS = { Image: IMAGE_MODELS, Video: VIDEO_MODELS };
/**
 * The values of all models together, so a value drawn from here may be one that the card's model
 * doesn't have.
 */
const valuesOf = (name: 'aspectRatios' | 'resolutions') => [
  ...new Set([...IMAGE_MODELS, ...VIDEO_MODELS].flatMap((model) => model[name])),
];
const VALUES: Partial<Record<SettingOf, readonly unknown[]>> = {
  aspectRatio: valuesOf('aspectRatios'),
  resolution: valuesOf('resolutions'),
  videoDuration: [3, 4, 5, 6, 8, 10, 15, 30],
  generateAudio: [true, false],
  variationCount: [1, 2, 4],
  transparentBackground: [true, false],
  imageQuality: ['low', 'medium'],
  webSearch: [true, false],
  thinkingLevel: ['low', 'high'],
};

/** Creates a node with a random type, model and settings, which can be a wrong combination. */
function makeCard({ pick, chance }: Random, id: string, earlier: readonly string[]): WorkflowNode {
  // Image and Video stand here twice, so each comes up in two of five cards and Audio in one.
  const type = pick(['Image', 'Image', 'Video', 'Video', 'Audio'] as const);
  // Only cards made earlier can be parents, so the random board never holds a cycle.
  const parentIds = earlier.filter(() => chance(0.35));
  const resultUrl = MEDIA[type];
  const result = {
    status: 'success',
    resultUrl,
    resultAspectRatio: pick(['4/3', '9/16']),
  } as const;
  const imported = { ...result, model: 'Upload', isUploadedAsset: true };
  // Sounds are always uploads, since MODELS has nothing to make them with. They serve as inputs.
  if (type === 'Audio') return makeNode(id, type, imported);
  if (chance(0.2)) return makeNode(id, type, { ...imported, prompt: 'Anna sideways' });
  const model = pick<(typeof IMAGE_MODELS)[number] | (typeof VIDEO_MODELS)[number]>(MODELS[type]);
  // Takes the type out, so that what is left is the list of possible values for each setting.
  const { type: _, ...order } = getSuitable(type, model.id);
  const settings = Object.entries(VALUES).flatMap(([name, all]) => {
    const own = order[name as SettingOf];
    // Mostly a value that suits the model, rarely any value at all, and otherwise none. For a
    // setting that the model has, a suitable value is set in 0.9 × 0.7 = 63% of cards; for one
    // that it lacks, a foreign value in 0.05 × 0.7 = 3.5%.
    const values = own.length > 0 && chance(0.9) ? own : chance(0.05) ? all : [];
    return chance(0.7) && values.length > 0 ? [[name, pick(values)]] : [];
  });
  // A few cards get no prompt, some name their model by an alias, and more than half already have
  // a result. Each of these must lead to a correct order or to a refusal.
  return makeNode(id, type, {
    prompt: chance(0.95) ? 'A fox' : '',
    parentIds,
    [type === 'Image' ? 'imageModel' : 'videoModel']: pick([model.id, ...(model.aliases ?? [])]),
    ...Object.fromEntries(settings),
    ...(type === 'Video' && { videoMode: pick(['standard', 'reference', 'video-edit']) }),
    ...(chance(0.6) && result),
  });
}

const getSuitable = (type: 'Image' | 'Video', modelId: string) => ({
  type,
  ...getOrderOptions({ type, modelId }),
});

const shownOf = (id: string) => {
  const nodes = canvas.getNodeIndex();
  return withRepairedSettings(nodes.get(id)!, nodes, getActiveModelIds());
};
/** The node as it is, without the repairs that its panel would show. */
const givenOf = (id: string) => canvas.getNode(id)!;

/** The ways to start a generation. Each returns the node as the person saw it before. */
const WAYS = {
  // The node is read between the two repairs. If the second one, which comes just before the
  // order, changed a setting that the first had left, the request would differ from what was shown
  // and the test would fail.
  card(ids: readonly string[], { pick }: Random) {
    const id = pick(ids);
    canvas.select([id]);
    mendNodeAtRest(canvas, id, getActiveModelIds());
    const shown = shownOf(id);
    mendNode(canvas, id, getActiveModelIds());
    generateNode(id);
    return [shown];
  },
  'try again'(ids: readonly string[], { pick }: Random) {
    const id = pick(ids);
    generateNode(id);
    return [givenOf(id)];
  },
  // Uploads are left out of the answer. An order for one would then fail the test as something
  // that was not asked for.
  selection(ids: readonly string[]) {
    generateSelection.run({ nodeIds: ids });
    return ids.map(givenOf).filter(({ model }) => model !== 'Upload');
  },
  // The cards wait in the queue first and are then started together, so this covers orders that
  // don't begin with the press that asked for them.
  queue(ids: readonly string[]) {
    const own = ids.filter((id) => givenOf(id).model !== 'Upload');
    for (const id of own) queueNode(id);
    generateSelection.run({ nodeIds: ids });
    return own.map(givenOf);
  },
  // Goes through the assistant's tools: one card gets a new prompt in place, then all but the
  // sounds are queued. The origin names the canvas and its opening, as read just before the calls.
  async Morly(ids: readonly string[], { pick }: Random) {
    const { workflowId = '', openings } = canvas.getState();
    const origin = { runId: crypto.randomUUID(), target: { workflowId, openings } };
    const call = (toolName: string, input: object) =>
      assistantTools.executeToolCall({ toolCallId: toolName, toolName, input }, origin);
    const own = ids.filter((id) => givenOf(id).model !== 'Upload');
    if (own.length === 0) return [];
    const target = { nodeId: pick(own) };
    const patch = { prompt: 'A wolf' };
    await call('updateNodes', { updates: [{ target, patch, resultHandling: 'in_place' }] });
    const { error = '' } = await call('queueNodes', {
      nodeIds: ids.filter((id) => givenOf(id).type !== 'Audio'),
    });
    // Queueing may succeed, which leaves the error empty. Otherwise it has to end with a full stop
    // or be one of the two known answers.
    expect(error).toMatch(/^$|\.$|^No eligible|already/);
    return own.map(givenOf);
  },
} satisfies Record<
  string,
  (ids: readonly string[], random: Random) => WorkflowNode[] | Promise<WorkflowNode[]>
>;

/** Waits until nothing changes any more. Nodes with missing inputs stay queued. */
async function settled() {
  // Ends after about eight quiet looks in a row, at least 2 ms apart. A new nodes array or a
  // loading card starts the count again, so a card that stays loading is caught only by the time
  // limit of the test.
  let before = canvas.getState().nodes;
  for (let quiet = 0; quiet < 8; quiet += 1) {
    await new Promise((done) => setTimeout(done, 2));
    const { nodes } = canvas.getState();
    if (nodes !== before || nodes.some(({ status }) => status === 'loading')) quiet = 0;
    before = nodes;
  }
}

const isAutomatic = (value: unknown) =>
  value === undefined || /^(auto|adaptive)$/i.test(`${value}`);

/**
 * Goes through the settings of one request and compares each with the node that was shown. A
 * setting that the service or the inputs decide is skipped, since the card's own value doesn't
 * count there.
 */
function expectAsShown(request: Record<string, unknown>, shown: WorkflowNode) {
  const order = getNodeOrder(shown, canvas.getNodeIndex())!;
  const options = getOrderOptions(order);
  // Settings that the inputs decide, such as a shape taken from a picture, may differ from what
  // the card says.
  const decided: readonly string[] = getInheritedSettings(order);
  const sentId = String(request.imageModel ?? request.videoModel);
  const model = findCatalogModel(getNodeModelId(shown))!;
  // Both ids are looked up in the catalog first, so an alias and the id of the same model count as
  // equal.
  expect(findCatalogModel(sentId), 'the model').toBe(model);
  const isPaid = model.provider === MORLAVEX_PROVIDER_ID || getActiveModelIds().has(model.id);
  expect(isPaid, `who pays for ${model.id}`).toBe(true);
  const medium = isVideoModel(model) ? 'video' : 'image';
  for (const [name, setting] of Object.entries(GENERATION_SETTINGS)) {
    if (setting.of !== medium && setting.of !== 'both') continue;
    // Some settings go out under another name than the one they have on the node.
    const sent = request['orderedAs' in setting ? setting.orderedAs : name];
    const chosen = shown[name as SettingOf];
    // The number of pictures can be spread over several requests, so the test adds it up over all
    // of them instead.
    if (sent === undefined || sent === 'auto' || name === 'variationCount') continue;
    if (decided.includes(name)) continue;
    // A value that goes out for a setting without any choices is one that the person could never
    // have seen.
    expect(triedValues(options[name as SettingOf]), `${name} is a choice`).not.toEqual([]);
    if (isAutomatic(chosen)) continue;
    // Images may be ordered by a size in place of a ratio, so the chosen ratio is translated for
    // the model before it is compared.
    const isSize = name === 'aspectRatio' && medium === 'image';
    const wanted = isSize ? toImageSizeParameter(String(chosen), model.id) : chosen;
    // Compared as lower-case text, so that the number 8 equals "8" and "1K" equals "1k".
    expect(String(sent).toLowerCase(), name).toBe(String(wanted).toLowerCase());
  }
}

const seeds = chooseSeeds('MORLAVEX_RANDOM_ORDERS', 40);

/**
 * Each way is tried in each surrounding: five ways and two places give ten tests.
 */
const WAYS_ANYWHERE = Object.entries(WAYS).flatMap(([way, order]) =>
  Object.entries(SURROUNDINGS).map(([place, bridge]) => [way, place, order, bridge] as const),
);

test.each(WAYS_ANYWHERE)(
  'ordered by %s (%s), what goes out is what was shown, or it is refused with a sentence',
  async (_way, _place, order, bridge) => {
    // Without a bridge on the window the orders go by fetch. The property is set anew for each
    // test, since the window is shared.
    Object.assign(window, { morlavex: bridge });
    let sent = 0;
    for (const seed of seeds) {
      const random = createRandom(seed);
      const nodes: WorkflowNode[] = [];
      for (const id of ['a', 'b', 'c', 'd']) {
        nodes.push(
          makeCard(
            random,
            id,
            nodes.map((node) => node.id),
          ),
        );
      }
      // Some providers have no key and, below, some models are switched off. So a card's model is
      // often one that can't be used, and the order must then be changed visibly or refused.
      const valid = PROVIDERS.filter(({ id }) => isServed(id) && random.chance(0.6));
      useProviderStatuses.setState(
        Object.fromEntries(valid.map(({ id }) => [id, { status: 'valid', keyValues: {} }])),
        true,
      );
      const models = [...IMAGE_MODELS, ...VIDEO_MODELS].filter(() => random.chance(0.9));
      writeEnabledModelIds(new Set(models.map(({ id }) => id)));
      canvas.open({ ...EMPTY_DOCUMENT, nodes }, { workflowId: `project-${seed}`, revision: 1 });
      // First, the queue of the previous project is saved.
      await new Promise((done) => setTimeout(done));
      // Has to come after the wait above, and before the cards are ordered.
      requests.length = 0;

      const meant = await order(['a', 'b', 'c', 'd'], random);
      await settled();
      for (const request of requests) {
        const shown = meant.find(({ id }) => id === request.nodeId);
        // The pictures in a request would drown the message, so JSON leaves them out and the rest
        // is cut.
        const what = `${seed}: ${JSON.stringify({ ...request, imageBase64: undefined })}`.slice(
          0,
          900,
        );
        // An order for a node that the way didn't name, such as an upload, fails here.
        expect(shown, `${what}\nwas not asked for`).toBeDefined();
        expectAsShown(request, shown!);
        const told = await captureOrder(request);
        expect(told, what).not.toBe('');
        sent += 1;
      }
      for (const { id, type, variationCount = 1 } of meant) {
        const pictures = type === 'Image' ? variationCount : 1;
        const own = requests.filter(({ nodeId }) => nodeId === id);
        if (own.length > 0) {
          // Four pictures may go out as one request for four or as four requests without a number,
          // which count as one each. Both add up to 4.
          const ordered = own.reduce((sum, { variations = 1 }) => sum + Number(variations), 0);
          expect(ordered, `${seed}: pictures of ${id}`).toBe(pictures);
          continue;
        }
        // A card without an order may simply be waiting for an input. If it does carry an error,
        // that has to be a whole sentence.
        const { errorMessage = '' } = canvas.getNode(id) ?? {};
        if (errorMessage) expect(errorMessage).toMatch(/[.?]$/);
      }
    }
    // All orders of a single round can be refused.
    if (seeds.length > 1) expect(sent).toBeGreaterThan(0);
  },
  300_000,
);

/**
 * The last node of an entry is taken as its result. Entries whose last node has no inputs, or is a
 * trim, are left out.
 */
const recipes = NODE_LIBRARY_ENTRIES.filter(({ nodes }) => {
  const result = nodes.at(-1);
  return result?.parentIndexes && !result.type.endsWith('Trim');
});

test.each(recipes.map((entry) => [entry.id, entry] as const))(
  'the recipe %s is made by one press once its inputs and its words are there',
  async (_id, entry) => {
    // What earlier tests chose must not decide the models here, so the memory is reset before the
    // recipe is placed.
    Object.assign(window, { morlavex: SURROUNDINGS.desktop });
    resetSessionModelMemory();
    useProviderStatuses.setState({ kie: { status: 'valid', keyValues: {} } }, true);
    writeEnabledModelIds(new Set([...IMAGE_MODELS, ...VIDEO_MODELS].map(({ id }) => id)));
    canvas.open({ ...EMPTY_DOCUMENT, nodes: [] }, { workflowId: entry.id, revision: 1 });
    await settled();
    placeRecipe(entry);
    const nodes = canvas.getState().nodes;
    const result = nodes.at(-1)!;
    // All nodes but the result become finished uploads, so the recipe's inputs need no orders of
    // their own.
    for (const { id, type } of nodes.slice(0, -1)) {
      const resultUrl = MEDIA[type as keyof typeof MEDIA];
      const given = { model: 'Upload', isUploadedAsset: true, status: 'success' } as const;
      canvas.edit({ kind: 'patch', id, patch: { ...given, resultUrl, resultAspectRatio: '4/3' } });
    }
    canvas.edit({ kind: 'patch', id: result.id, patch: { prompt: 'She turns around' } });
    requests.length = 0;
    generateNode(result.id);
    await settled();
    // Exactly one order: the inputs are there already, and the press must not order them again.
    expect(requests).toHaveLength(1);
    expect(await captureOrder(requests[0]!)).not.toBe('');
  },
);

/** Opens a canvas on which everything can be generated. */
async function openWith(...nodes: WorkflowNode[]) {
  // Clears what an earlier test left behind and opens the nodes under a new id. The list of orders
  // is emptied last, when the canvas has come to rest.
  Object.assign(window, { morlavex: SURROUNDINGS.desktop });
  resetSessionModelMemory();
  useProviderStatuses.setState({ google: { status: 'valid', keyValues: {} } }, true);
  writeEnabledModelIds(new Set([...IMAGE_MODELS, ...VIDEO_MODELS].map(({ id }) => id)));
  canvas.open({ ...EMPTY_DOCUMENT, nodes }, { workflowId: crypto.randomUUID(), revision: 1 });
  await settled();
  requests.length = 0;
}

test.each(['Morly', 'the person'])(
  'the model and the shape that Morly has given a card are not for the next one, although %s generates it',
  async (who) => {
    const card = { prompt: 'A fox', imageModel: 'morlavex-nano-banana-2', aspectRatio: '1:1' };
    await openWith(makeNode('card', 'Image', card));
    const { workflowId = '', openings } = canvas.getState();
    const origin = { runId: crypto.randomUUID(), target: { workflowId, openings } };
    const call = (toolName: string, input: object) =>
      assistantTools.executeToolCall({ toolCallId: toolName, toolName, input }, origin);
    // A blank node shows which settings the next card would get, so one is made before the
    // assistant changes anything and another one at the end.
    const before = createBlankNode('Image', 0, 0);
    const patch = { imageModel: 'gemini-pro', aspectRatio: '9:16' };
    await call('updateNodes', { updates: [{ target: { nodeId: 'card' }, patch }] });
    // Had the patch not arrived, the comparison at the end would succeed without proving anything.
    expect(canvas.getNode('card')).toMatchObject(patch);
    if (who === 'Morly') await call('queueNodes', { nodeIds: ['card'] });
    else generateNode('card');
    await settled();
    expect(requests).toHaveLength(1);
    // Every node has an id of its own, so the ids are blanked and only the settings are compared.
    expect({ ...createBlankNode('Image', 0, 0), id: '' }).toEqual({ ...before, id: '' });
  },
);

test('a card decides the model of the next one when it is put into the queue, and not when that starts', async () => {
  const card = { prompt: 'A fox' };
  await openWith(
    makeNode('waiting', 'Image', { ...card, imageModel: 'gemini-pro' }),
    makeNode('later', 'Image', { ...card, imageModel: 'morlavex-nano-banana-2' }),
  );
  // Makes a node that is never put on the canvas, only to read which model a new card would get
  // now.
  const nextModel = () => createBlankNode('Image', 0, 0).imageModel;
  queueNode('waiting');
  expect(nextModel()).toBe('gemini-pro');
  generateNode('later');
  // Starts the card that was queued first. If the start counted as a choice, the next card would
  // go back to that card's model.
  generateNodes(['waiting']);
  expect(nextModel()).toBe('morlavex-nano-banana-2');
  await settled();
  expect(requests).toHaveLength(2);
});

test('what has got its result while the menu was open is not generated again', async () => {
  // The menu opened a second ago. "new" got its result half a second later and is left out.
  // "failed" settled at the same moment but has no result, so it is ordered. "ahead" lies about an
  // hour in the future, which can't have happened while the menu was open, so it is ordered too.
  const shownAt = Date.now() - 1000;
  const card = { prompt: 'A fox', imageModel: 'gemini-pro' };
  const made = { ...card, status: 'success', resultUrl: MEDIA.Image } as const;
  await openWith(
    makeNode('old', 'Image', { ...made, generationSettledAt: shownAt - 1000 }),
    makeNode('new', 'Image', { ...made, generationSettledAt: shownAt + 500 }),
    makeNode('failed', 'Image', { ...card, generationSettledAt: shownAt + 500 }),
    // It was made before the clock was set back.
    makeNode('ahead', 'Image', { ...made, generationSettledAt: shownAt + 3_600_000 }),
  );
  generateSelection.run({ nodeIds: ['old', 'new', 'failed', 'ahead'], shownAt });
  await settled();
  expect(requests.map(({ nodeId }) => nodeId).sort()).toEqual(['ahead', 'failed', 'old']);
});

test('a card that is refused brings no order for its inputs, however often one presses Generate', async () => {
  const card = { prompt: 'A fox', imageModel: 'gemini-pro' };
  // "refused" asks for a shape that its model doesn't take, "input" feeds it and "last" waits for
  // it. Only "other" stands apart, so it alone may be ordered.
  await openWith(
    makeNode('input', 'Image', card),
    makeNode('refused', 'Image', { ...card, parentIds: ['input'], aspectRatio: '7:1' }),
    makeNode('last', 'Image', { ...card, parentIds: ['refused'] }),
    makeNode('other', 'Image', card),
  );
  for (let press = 0; press < 3; press += 1) {
    generateNodes(['refused', 'last', 'other']);
    await settled();
  }
  // The Set is needed because "other" is refused by the service and may go out again at each
  // press.
  expect(new Set(requests.map(({ nodeId }) => nodeId))).toEqual(new Set(['other']));
  expect(canvas.getNode('refused')?.errorMessage).toContain('7:1');
  expect(canvas.getNode('last')?.errorMessage).toContain('which failed');
});

test('a card that waits for a new picture is not made from the older one when the new one is refused', async () => {
  // Both cards start with an older result, which could be mistaken for the new one that "card"
  // waits for.
  const card = { prompt: 'A fox', imageModel: 'gemini-pro', resultUrl: MEDIA.Image } as const;
  await openWith(
    makeNode('input', 'Image', card),
    makeNode('card', 'Image', { ...card, parentIds: ['input'] }),
  );
  // "input" goes out and is refused by the service, so "card" must not follow with the older
  // picture.
  generateNodes(['input', 'card']);
  await settled();
  canvas.edit({ kind: 'patch', id: 'input', patch: { aspectRatio: '7:1' } });
  // Now "input" has a shape that is refused before it is sent. The list therefore still holds the
  // single order from the first press.
  generateNode('card');
  await settled();
  expect(requests.map(({ nodeId }) => nodeId)).toEqual(['input']);
  expect(canvas.getNode('input')?.errorMessage).toContain('7:1');
});

test('a card that was put aside is generated with the model that its inputs want by now', async () => {
  const card = { prompt: 'A fox', videoModel: 'gemini-veo-3.1' };
  const photo = { model: 'Upload', isUploadedAsset: true, status: 'success' } as const;
  await openWith(
    makeNode('film', 'Video', { ...photo, resultUrl: MEDIA.Video, resultAspectRatio: '4/3' }),
    makeNode('card', 'Video', card),
  );
  queueNode('card');
  await settled();
  // The inputs change while the card waits, so the model it was queued with may no longer suit
  // them.
  canvas.edit({
    kind: 'patch',
    id: 'card',
    patch: { parentIds: ['film'], videoMode: 'video-edit' },
  });
  mendNodeAtRest(canvas, 'card', getActiveModelIds());
  // Read after the repair and before the press, as this is the state in which the person sees the
  // card.
  const shown = shownOf('card');
  generateNode('card');
  await settled();
  expect(requests).toHaveLength(1);
  expectAsShown(requests[0]!, shown);
});

/** Makes whatever is ordered. */
const SERVICE = {
  async invoke(name: string, request: string) {
    // The number of orders so far makes the address of each result different within a round.
    const resultUrl = `${MEDIA.Image}#${requests.length}`;
    // A freeze frame gets its picture without being recorded as an order, which is why the test
    // counts stills separately.
    if (name === 'freeze-frame') {
      return JSON.stringify({ ok: true, value: { resultUrl, sourceTimeSeconds: 1 } });
    }
    if (!isOrder(name)) return JSON.stringify({ ok: true, value: [] });
    requests.push(JSON.parse(request));
    return JSON.stringify({ ok: true, value: { status: 'success', resultUrl } });
  },
};

const PHOTO = { model: 'Upload', isUploadedAsset: true, status: 'success' } as const;
/**
 * Twelve are more than the eight inputs that count, so a card with all of them has to say that
 * some are left out.
 */
const photos = Array.from({ length: 12 }, (_, place) =>
  makeNode(`photo ${place}`, 'Image', { ...PHOTO, resultUrl: `${MEDIA.Image}#photo${place}` }),
);
const film = makeNode('film', 'Video', { ...PHOTO, resultUrl: MEDIA.Video });

/** Creates pictures and clips that are made from photos, from a text and from each other, and a freeze frame. */
function makeBoard({ pick, chance }: Random) {
  const make = (id: string, type: 'Image' | 'Video', earlier: readonly string[]) => {
    const { id: modelId } = pick<{ id: string }>(MODELS[type]);
    const makesOneFromInputs = type === 'Image' && chance(0.2);
    // Earlier cards come before the photos, so they are the last to fall out when there are too
    // many inputs. Three of the seven picks give no photo, and one gives all twelve.
    const parentIds = [
      ...earlier.filter(() => chance(0.5)),
      ...photos.slice(0, pick([0, 0, 0, 1, 2, 5, 12])).map((photo) => photo.id),
    ];
    return makeNode(id, type, {
      title: id,
      prompt: 'A fox',
      parentIds,
      [type === 'Image' ? 'imageModel' : 'videoModel']: makesOneFromInputs
        ? 'grok-imagine-image-2.0'
        : modelId,
      ...(type === 'Image' && { variationCount: pick([1, 2, 4]) }),
      // No model takes this, so the order is refused unless the panel has put it right.
      ...(chance(0.3) && { aspectRatio: '7:1' }),
      ...(chance(0.3) && { status: 'error', errorMessage: 'No credit' }),
      ...(chance(0.2) && { resultUrl: `${MEDIA.Image}#${id}` }),
    });
  };
  // The text can feed all three made cards, "a" can feed "b" and "c", and "b" can feed "c". One
  // press can so bring up a chain of inputs.
  return [
    ...photos,
    film,
    makeNode('text', 'Text', { prompt: 'In the snow' }),
    makeNode('still', 'Image', {
      imageModel: 'gpt-image-2',
      parentIds: ['film'],
      selectedVideoFrameTime: 1,
      selectedVideoFrameSourceNodeId: 'film',
    }),
    make('a', 'Image', ['text']),
    make('b', 'Image', ['text', 'a']),
    make('c', pick(['Image', 'Video']), ['text', 'a', 'b']),
  ];
}

/**
 * Titles are taken out first, or they would vanish with their tags. The "<" that is put back lets
 * the next step remove the rest of the tag: `<b title="Two">3</b>` ends up as " Two 3 ".
 */
const read = (element: React.ReactElement) =>
  renderToStaticMarkup(element)
    .replace(/<[^>]*title="([^"]*)"/g, ' $1 <')
    .replace(/<[^>]*>/g, ' ')
    .replace(/\s+/g, ' ');

/** What a place says about an order, and how it is given there. */
interface Told {
  words: string;
  /** The number of results, unless the words tell it. */
  results?: number;
  /** The nodes that it is about. */
  meant: readonly string[];
  /**
   * Gives the order. It is called only after the words and the meant nodes have been read, since
   * both can change with the press.
   */
  press(): unknown;
}

const PLACES: Record<string, (ids: readonly string[]) => Told | Promise<Told>> = {
  // The panel shows one card, so only the first id counts. The card is repaired before its notice
  // is read, as the notice has to speak about the settings that will go out.
  panel([id = '']) {
    canvas.select([id]);
    mendNode(canvas, id, getActiveModelIds());
    const words = read(createElement(NodeNotice, { id, model: undefined, need: '' }));
    const { type, variationCount = 1 } = givenOf(id);
    return {
      words,
      results: (type === 'Image' ? variationCount : 1) + namesIn(words),
      meant: generationQueue.findMeant([id]),
      press: () => generateNode(id),
    };
  },
  menu(nodeIds) {
    const entries = selectionEntries({ nodeIds });
    // The entry is found by its action and not by its label, so other wording doesn't break the
    // test.
    const entry = entries.find(
      (one) => one !== 'separator' && 'action' in one && one.action === generateSelection,
    );
    const { count = '', details = '' } = entry as ActionEntry;
    return {
      words: `${count} ${details}`,
      results: Number.parseInt(count, 10),
      meant: generationQueue.findMeant(nodeIds),
      press: () => generateSelection.run({ nodeIds }),
    };
  },
  queue(ids) {
    // The cards must be in the queue before the panel is rendered, or it would have nothing to
    // tell about them.
    for (const id of ids) queueNode(id);
    const words = read(createElement(QueueHistory, { onClose() {} }));
    return {
      words,
      results: ids.length + namesIn(words),
      meant: generationQueue.findMeant(ids),
      press: () => generateNodes(ids),
    };
  },
  // The words come from the failure that a card shows, so they tell only of failed cards and of
  // the inputs that would be made first.
  card([id = '']) {
    const words = read(createElement(GenerationFailure, { id, isOverPicture: false }));
    return {
      words,
      results: 1 + namesIn(words),
      meant: generationQueue.findMeant([id]),
      press: () => generateNode(id),
    };
  },
  Morly(nodeIds) {
    const runId = crypto.randomUUID();
    const { workflowId = '', openings } = canvas.getState();
    const call = { toolCallId: 'queue', toolName: 'queueNodes', input: { nodeIds } };
    const toolCall = { ...call, frontendExecuted: true } as const;
    // What the review returns goes both to the card that asks for approval and to the call itself,
    // so the words and the order rest on the same answer. No number is returned here: the words
    // have to contain it.
    const { asked } = assistantTools.reviewCall(toolCall, runId);
    const concerned = assistantTools.findConcernedNodes(toolCall, runId, asked);
    const words = read(
      createElement(GenerationApprovalCard, {
        card: { toolCall, status: 'approval', order: 0, nodeLabels: new Map(), runId, asked },
        sharedNodeLabels: new Map(),
        ...concerned,
        onApprove() {},
        onReject() {},
      }),
    );
    const origin = { runId, asked, target: { workflowId, openings } };
    return {
      words,
      meant: concerned.nodes.map(({ id }) => id),
      press: () => assistantTools.executeToolCall(toolCall, origin),
    };
  },
};

/** How many failed inputs are made first. */
const namesIn = (words: string) => {
  // "Generate makes 3 inputs first." gives 3. If the inputs are named instead, the opening
  // quotation marks are counted, so two names give 2. Without such a sentence the result is 0.
  const [, first = ''] = /Generate makes (.*?) first\./.exec(words) ?? [];
  return Number.parseInt(first, 10) || first.split('“').length - 1;
};
/**
 * "Charged to A, B and C." gives the three names in sorted order, so two texts can be compared
 * whatever their order. Without such a sentence the list is empty.
 */
const accountsIn = (words: string) =>
  /Charged to (.*?)\./
    .exec(words)?.[1]
    ?.split(/,? and |, /)
    .sort() ?? [];

test.each(Object.entries(PLACES))(
  'what people read beside Generate is what is ordered: how many results, from which inputs, and who pays (%s)',
  async (place, look) => {
    // While rendering to a string, React asks a store for its server snapshot. The words have to
    // show the canvas as it is now, so the hook is made to return the current snapshot.
    vi.spyOn(React, 'useSyncExternalStore').mockImplementation((_, getSnapshot) => getSnapshot());
    let made = 0;
    for (const seed of chooseSeeds('MORLAVEX_RANDOM_ORDERS', 10)) {
      const random = createRandom(seed);
      const nodes = makeBoard(random);
      canvas.open({ ...EMPTY_DOCUMENT, nodes }, { workflowId: crypto.randomUUID(), revision: 1 });
      // First, the queue of the previous project is saved.
      await new Promise((done) => setTimeout(done));
      requests.length = 0;
      const valid = PROVIDERS.filter(({ id }) => isServed(id) && random.chance(0.9));
      useProviderStatuses.setState(
        Object.fromEntries(valid.map(({ id }) => [id, { status: 'valid', keyValues: {} }])),
        true,
      );
      Object.assign(window, { morlavex: SERVICE });
      const cards = ['still', 'a', 'b', 'c'];
      // Some cards stay unrepaired, so an impossible shape can still be there when the order is
      // given.
      for (const id of cards) if (random.chance(0.7)) mendNode(canvas, id, getActiveModelIds());
      // Reversed, so a card usually comes before the inputs it waits for, and the right order
      // can't be owed to the selection.
      const ids = cards.filter(() => random.chance(0.6)).reverse();
      if (ids.length === 0) continue;
      // Read for all cards before the press, because the inputs and states they speak about change
      // with it.
      const notices = new Map(
        cards.map((id) => [
          id,
          read(createElement(NodeNotice, { id, model: undefined, need: '' })),
        ]),
      );
      const { words, results = 0, meant, press } = await look(ids);
      await press();
      await settled();

      const what = `${seed}: ${words}`;
      for (const { nodeId, imageBase64 = [] } of requests) {
        expect(meant, what).toContain(nodeId);
        const { parentIds, type } = givenOf(String(nodeId));
        const sent = (imageBase64 as string[]).length;
        // The text isn't sent as a picture, so it isn't counted. A card with "a" and twelve photos
        // has 13 such inputs; if 8 are sent, the notice has to say that 5 are left out.
        const left = parentIds.filter((id) => id !== 'text').length - sent;
        if (type !== 'Image' || left === 0) continue;
        const notice = `Only the first ${sent} inputs go along, ${left} `;
        expect(notices.get(String(nodeId)), what).toContain(notice);
      }
      // Adds up the results of all requests, where one without a number counts as a single result.
      const pictures = requests.reduce((sum, { variations = 1 }) => sum + Number(variations), 0);
      const frames = meant.filter((id) => id === 'still').length;
      // A number in the words goes first; the one worked out by the place is used only when the
      // words have none.
      const told = Number(/(\d+) (?:results|generation)/.exec(words)?.[1] ?? results);
      // Holds even when orders were refused: nobody may get more results than they were told.
      expect(pictures, what).toBeLessThanOrEqual(told);
      // Of the others, some were refused, and their cards say why.
      if (!meant.every((id) => givenOf(id).status === 'success')) continue;
      expect(pictures + frames, what).toBe(told);
      // The payers are worked out again from the models that really went out, and have to be the
      // ones that were named before.
      const models = requests.map(({ imageModel, videoModel }) => String(imageModel ?? videoModel));
      // The panel names the payer of its own model beside the notice.
      if (place !== 'panel' || words.includes('Charged to'))
        expect(accountsIn(words), what).toEqual(accountsIn(describePayers(models)));
      // Counts only rounds in which every card succeeded and the numbers were compared exactly.
      made += 1;
    }
    // Without this, the test would pass even if every round had been skipped on the way.
    expect(made).toBeGreaterThan(0);
  },
);

test('an agent is told where a picture that it connects decides the shape of the clip', async () => {
  // Only models that take a picture and offer 9:16 can show the conflict between the card's shape
  // and the photo's.
  const models = VIDEO_MODELS.filter(
    ({ supportsImageToVideo, aspectRatios }) =>
      supportsImageToVideo && aspectRatios.includes('9:16'),
  );
  const upright = { prompt: 'She turns around', aspectRatio: '9:16' };
  const photo = { ...PHOTO, resultUrl: MEDIA.Image, resultAspectRatio: '16/9' };
  await openWith(
    makeNode('photo', 'Image', photo),
    ...models.map(({ id }) => makeNode(id, 'Video', { ...upright, videoModel: id })),
  );
  // Every provider has a key, so no order is held back for want of one.
  const keys = PROVIDERS.map(({ id }) => [id, { status: 'valid', keyValues: {} }]);
  useProviderStatuses.setState(Object.fromEntries(keys), true);
  const { workflowId = '', openings } = canvas.getState();
  const connections = models.map(({ id }) => ({
    source: { nodeId: 'photo' },
    target: { nodeId: id },
  }));
  const { warnings = [] } = await assistantTools.executeToolCall(
    { toolCallId: 'connect', toolName: 'connectNodes', input: { connections } },
    { runId: crypto.randomUUID(), target: { workflowId, openings } },
  );
  generateNodes(models.map(({ id }) => id));
  await settled();
  // Each card asked for 9:16, so a request with anything else, or with no shape at all, has lost
  // the card's own.
  const wide = requests.filter(({ aspectRatio }) => aspectRatio !== '9:16');
  const told = warnings.filter(({ message }) => message.includes('takes the aspect ratio from'));
  // Two empty lists would be equal as well, so at least one model has to let the picture decide.
  expect(wide.length).toBeGreaterThan(0);
  // The warnings have to name exactly the cards whose shape was lost: one too many fails just like
  // one too few.
  expect(told.flatMap(({ nodeIds = [] }) => nodeIds).sort()).toEqual(
    wide.map(({ nodeId }) => nodeId).sort(),
  );
});
