/*
 * Checks that a card orders what somebody chose for it again once a missing key, another model,
 * other inputs or a restart is behind it. The helpers work on one node called 'card' in the shared
 * canvas store: they change it or its surroundings, orderOf reads what would be sent for it,
 * shownCard what its panel shows, and readNotice what the panel says of replaced models and
 * settings. Most tests choose first, record the order, lead the card away and back, and compare.
 * The last tests do the same with random steps. Keys, switches and remembered models outlive a
 * single card, so they are reset before each test.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { SETTING_NAMES, type SettingOf } from '../../shared/generation-settings.ts';
import { getImageChoices } from '../../shared/models/image-choices.ts';
import { getNodeModelId } from '../../shared/models/model-settings.ts';
import { asChosen, setUpByOthers } from '../../shared/models/node-choice.ts';
import { getOrderOptions, getSentSettings } from '../../shared/models/orders.ts';
import { getVideoChoices } from '../../shared/models/video-choices.ts';
import { ALL_MODEL_IDS } from '../../shared/providers.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { createRandom, type Random } from '../../tests/kit/random.ts';
import { triedValues } from '../../tests/kit/tried-values.ts';
import { connectNodes, disconnectNodes } from '../document/changes/connecting.ts';
import { withRepairedSettings } from '../document/changes/find-repair.ts';
import { completeNodeSettings, getNodeOrder, refuseOrder } from '../document/changes/node-order.ts';
import { EMPTY_DOCUMENT } from '../document/document.ts';
import { remapPastedNodes } from '../document/files/pasted-nodes.ts';
import { readDocument } from '../document/files/read-document.ts';
import { getNodeFeed } from '../document/inputs/node-feed.ts';
import { getVideoSetup, getVideoSwitches } from '../document/inputs/video-setup.ts';
import { mendNodeAtRest } from '../document/mend-nodes.ts';
import { createNodeAt } from '../document/node-factory.ts';
import { addVideoResults, videoSettingsOf } from '../document/results/video-results.ts';
import { canvas } from '../document/store.ts';
import { getActiveModelIds } from '../models/active-models.ts';
import { describeReplacements } from '../models/describe-replacements.ts';
import { useEnabledModelIds } from '../models/enabled-models.ts';
import { resetSessionModelMemory } from '../models/model-memory.ts';
import { rememberNodeModelSettings } from '../models/model-settings.ts';
import { useProviderStatuses } from '../providers/provider-status.ts';
import { changeSettings } from './actions/change-settings.ts';
import { chooseModel } from './actions/choose-model.ts';
import { showClip } from './actions/show-clip.ts';

const PROVIDERS = ['fal', 'google', 'kie', 'runware'];
/**
 * The second argument of setState replaces the whole state, so a provider that isn't in the list
 * has no status left from an earlier call.
 */
const setKeys = (ids: readonly string[]) =>
  useProviderStatuses.setState(
    Object.fromEntries(ids.map((id) => [id, { status: 'valid', keyValues: {} }])),
    true,
  );
/**
 * Takes the models to leave out and enables all others. Calls don't add up: switchOff([]) turns
 * everything on again.
 */
const switchOff = (ids: readonly string[]) =>
  useEnabledModelIds.setState(new Set(ALL_MODEL_IDS.filter((id) => !ids.includes(id))), true);

const made = (resultAspectRatio: string, resultUrl = '/library/images/a.png') =>
  ({ status: 'success', resultAspectRatio, resultUrl }) as const;
/**
 * The order counts for the random steps, which take the first three for a picture and the first
 * six for a clip. 'uncut film' has no result of its own, only 'upright film' as its parent.
 */
const INPUTS = [
  makeNode('upright photo', 'Image', made('9/16')),
  makeNode('wide photo', 'Image', made('16/9')),
  makeNode('square photo', 'Image', made('1/1')),
  makeNode('upright film', 'Video', made('9/16', '/library/videos/a.mp4')),
  makeNode('wide film', 'Video', made('16/9', '/library/videos/b.mp4')),
  makeNode('hero', 'Character', made('1/1')),
  makeNode('uncut film', 'Video Trim', { parentIds: ['upright film'] }),
];

const indexNow = () => canvas.getNodeIndex();
/**
 * The cast hides a missing node, so a wrong id shows up only where the result is used.
 */
const card = (id = 'card') => indexNow().get(id) as WorkflowNode;
/** Somebody opens the panel of the card, which corrects what can't be ordered. */
const look = () => mendNodeAtRest(canvas, 'card', getActiveModelIds());
/**
 * Only builds the change. Passed to one canvas.edit, several connections are a single step for
 * undo.
 */
const connectAll = (ids: readonly string[]) => connectNodes(ids, 'card', canvas.getState().nodes);
const connect = (id: string) => canvas.edit(connectAll([id]));
const disconnect = (parentId: string) =>
  canvas.edit(disconnectNodes({ parentId, childId: 'card' }, canvas.getState().nodes));
/**
 * Switches are found by their label. If the card doesn't offer the wanted one, the destructuring
 * throws and the test fails here.
 */
const takeClipTo = (wanted: string) => {
  const switches = getVideoSwitches(card(), getVideoSetup(card(), indexNow()));
  const { patch } = switches.find(({ label }) => label === `Switch to ${wanted}`)!;
  canvas.edit({ kind: 'patch', id: 'card', patch });
};
/**
 * The trip through JSON drops undefined fields and leaves the document only what a saved file can
 * hold. The fields of callouts are spread into the top level before the document is read again.
 */
function restart() {
  const { callouts, ...saved } = JSON.parse(JSON.stringify(canvas.getDocument()));
  canvas.open(readDocument({ ...saved, ...callouts }));
  canvas.settle();
}

/**
 * What would be sent if the card were generated now, with missing settings filled in first.
 * Settings that are false are dropped, so a silent clip has no generateAudio here, and an expected
 * order must not list it.
 */
function orderOf(node: WorkflowNode) {
  const ready = { ...node, ...completeNodeSettings(node, indexNow()) };
  const order = getNodeOrder(ready, indexNow())!;
  const settings = Object.entries(getSentSettings(order)).filter(([, value]) => value !== false);
  return { modelId: order.modelId, ...Object.fromEntries(settings) };
}
/**
 * The card corrected for the present keys and switches, but without storing that, unlike look().
 */
const shownCard = () => withRepairedSettings(card(), indexNow(), getActiveModelIds());
/**
 * Compares the order of the corrected card with the choice that it still carries. The text is
 * empty when there is nothing to tell.
 */
function readNotice() {
  const shown = shownCard();
  return describeReplacements(getNodeOrder(shown, indexNow())!, shown.choice, getActiveModelIds());
}

/**
 * Opens a fresh document, so the id 'card' is free again and earlier cards are gone. What is
 * remembered of earlier choices stays, and several tests add a second card to see what it starts
 * with.
 */
function addCard(type: 'Image' | 'Video') {
  canvas.open({ ...EMPTY_DOCUMENT, nodes: INPUTS });
  const { viewport } = canvas.getState();
  const node = { ...createNodeAt(type, { x: 0, y: 0 }, viewport), id: 'card', prompt: 'A fox' };
  canvas.edit({ kind: 'add', nodes: [node] });
}

// These stores belong to the whole module. Without this, a key lost or a model remembered in one
// test would change the next.
beforeEach(() => {
  resetSessionModelMemory();
  switchOff([]);
  setKeys(PROVIDERS);
});

/** Adds a clip and chooses its model, its shape, its length and that it is silent. */
function chooseClip() {
  addCard('Video');
  chooseModel('card', 'kie-kling-3.0');
  // Video Omni makes 10 s of these 12 s, so an order shows whether the chosen length or that of
  // the replacement is in force.
  changeSettings('card', { aspectRatio: '9:16', videoDuration: 12, generateAudio: false });
}

/**
 * One way to lead a clip astray and back. What start() does still belongs to the choice, as the
 * order to be restored is recorded after it.
 */
interface Detour {
  start?(): unknown;
  there(): unknown;
  back(): unknown;
  /** What the panel says meanwhile. */
  told: string;
}

/**
 * The end of every notice in which Video Omni stands in for a clip of 12 s. What precedes it gives
 * the reason.
 */
const OMNI =
  'Video Omni takes its place. Your Morlavex account pays for it. Video Omni doesn’t take the duration 12 s here. It is 10 s now.';
const loseKey = () => setKeys(PROVIDERS.filter((id) => id !== 'kie'));
const renewKey = () => setKeys(PROVIDERS);

/**
 * Acts as a finished generation: the clip is stored together with the settings that the card has
 * at this moment. It leaves no undo step, as the person did not edit anything.
 */
function addResult(url: string) {
  const patch = addVideoResults(card(), [url], videoSettingsOf(card()));
  canvas.changeWithoutUndo({ kind: 'patch', id: 'card', patch: { ...patch, status: 'success' } });
}

/**
 * Each key completes the title "after …".
 */
const DETOURS: Record<string, Detour> = {
  'another model': {
    there: () => chooseModel('card', 'runware-kling-3-turbo'),
    back: () => chooseModel('card', 'kie-kling-3.0'),
    told: 'Kling 3.0 Turbo doesn’t take the aspect ratio 9:16 and the duration 12 s here. They are 16:9 and 8 s now.',
  },
  'a model without these settings': {
    // Replaces the model from chooseClip, so here Seedance at 1080p is what has to come back, from
    // a model that offers no resolution.
    start() {
      chooseModel('card', 'kie-seedance-2-5');
      changeSettings('card', { resolution: '1080p' });
    },
    there: () => chooseModel('card', 'fal-kling-3-turbo'),
    back: () => chooseModel('card', 'kie-seedance-2-5'),
    told: 'Kling 3.0 Turbo has no aspect ratio or resolution to choose here.',
  },
  'other uses of a clip': {
    start: () => connect('wide film'),
    // The look in the middle lets a correction for Edit be stored before the clip moves on to
    // Reference, so the way back has to pass over it.
    there() {
      takeClipTo('Edit');
      look();
      takeClipTo('Reference');
    },
    back: () => takeClipTo('Extend'),
    told: `Kling 3.0 doesn’t take these references. ${OMNI} Of a reference clip, Video Omni sees only the first 3 seconds.`,
  },
  'inputs that it can’t use': {
    // Each input is an edit of its own here, and they are taken off one by one in reverse.
    there: () => ['upright photo', 'wide photo', 'hero'].forEach(connect),
    back: () => ['hero', 'wide photo', 'upright photo'].forEach(disconnect),
    told: `Kling 3.0 doesn’t take these references. ${OMNI}`,
  },
  'an input that was a mistake': {
    // All three inputs come in one edit, since a single undo has to remove them together.
    there: () => canvas.edit(connectAll(['wide photo', 'square photo', 'hero'])),
    back: canvas.undo,
    told: `Kling 3.0 doesn’t take these references. ${OMNI}`,
  },
  'a key that is renewed': {
    there: loseKey,
    back: renewKey,
    told: `Kling 3.0 needs your own Kie key. ${OMNI}`,
  },
  'a model that was switched off': {
    there: () => switchOff(['kie-kling-3.0']),
    back: () => switchOff([]),
    told: `Kling 3.0 is switched off. ${OMNI}`,
  },
  'a restart without its key': {
    // The look stores the replacement before the document is saved and read, so the original
    // choice has to survive in the document itself.
    there() {
      loseKey();
      look();
      restart();
    },
    back: renewKey,
    told: `Kling 3.0 needs your own Kie key. ${OMNI}`,
  },
  'a generation without its key': {
    // The clip is added while the replacement is stored on the card, so it is recorded with the
    // settings of Video Omni and not with the chosen ones.
    there() {
      loseKey();
      look();
      addResult('/library/videos/c.mp4');
    },
    // The clip is shown while the key is still missing. Its settings must not pass for a new
    // choice that outlasts the return of the key.
    back() {
      showClip('card', 0);
      renewKey();
    },
    told: `Kling 3.0 needs your own Kie key. ${OMNI}`,
  },
  'a look at earlier clips': {
    // One clip is made with 12 s and one with 5 s, and then 7 s is chosen without making anything.
    // Coming back must bring 7 s, which neither clip was made with.
    start() {
      addResult('/library/videos/c.mp4');
      changeSettings('card', { videoDuration: 5 });
      addResult('/library/videos/d.mp4');
      changeSettings('card', { videoDuration: 7 });
    },
    there: () => showClip('card', 0),
    back: () => showClip('card', 1),
    told: '',
  },
};

describe.each(Object.entries(DETOURS))('after %s', (_, { start, there, back, told }) => {
  test.each(['open', 'closed'])('a clip is as it was chosen, with its panel %s', (panel) => {
    chooseClip();
    start?.();
    // Recorded after start() and before there(), so it holds exactly what the detour must not
    // lose.
    const chosen = orderOf(card());
    there();
    expect(readNotice()).toBe(told);
    // An open panel stores the correction on the card, and the way back has to undo it. With a
    // closed one, the card keeps its values unless the detour itself looks.
    if (panel === 'open') look();
    back();
    // There is no look() after the way back, so the card must order the chosen model without
    // anybody opening its panel.
    expect(orderOf(card())).toEqual(chosen);
    expect(readNotice()).toBe('');
  });
});

test('a clip that is being made says which model makes it, and which the next', () => {
  chooseClip();
  loseKey();
  look();
  // From here the card is not at rest, so the model that is making the clip has to stay even when
  // the key returns.
  canvas.changeWithoutUndo({ kind: 'patch', id: 'card', patch: { status: 'loading' } });
  expect(readNotice()).toBe(`Kling 3.0 needs your own Kie key. ${OMNI}`);
  renewKey();
  // Only the start of the notice is fixed by this pattern; more may follow about the next clip.
  expect(readNotice()).toMatch(
    /^Video Omni makes this one. Your Morlavex account pays for it. Kling 3.0 makes the next./,
  );
  canvas.changeWithoutUndo({ kind: 'patch', id: 'card', patch: { status: 'success' } });
  expect(readNotice()).toBe('');
});

// The order has no resolution of its own, yet the notice must name the 2K that will be used in
// place of the chosen 3K.
test('a resolution that takes the place of another is called as in the panel', () => {
  const order = { type: 'Image', modelId: 'runware-gpt-image-2', settings: {} } as const;
  const notice = describeReplacements(order, { settings: { resolution: '3K' } }, new Set());
  expect(notice).toContain('GPT Image 2 doesn’t take the resolution 3K here. It is 2K now.');
});

test('a fast variant comes back with its model until it is switched off', () => {
  // Goes to Kling and back to the plain model with a restart in between, so the variant can't
  // depend on the open document staying in memory.
  const tryAnother = () => {
    chooseModel('card', 'kie-kling-3.0');
    changeSettings('card', { videoDuration: 12 });
    restart();
    chooseModel('card', 'runware-wan-3');
  };
  // Sets the model by a plain edit rather than by chooseModel, which is what may bring the variant
  // back.
  const order = (videoModel: string) =>
    canvas.edit({ kind: 'patch', id: 'card', patch: { videoModel } });
  addCard('Video');
  order('runware-wan-3-prime');
  tryAnother();
  expect(card().videoModel).toBe('runware-wan-3-prime');
  // Once the plain model has been set on purpose, choosing it again must no longer lead to the
  // fast one.
  order('runware-wan-3');
  tryAnother();
  expect(card().videoModel).toBe('runware-wan-3');
});

test('a copy that is pasted while the key is missing has the chosen model, too', () => {
  chooseClip();
  const chosen = orderOf(card());
  loseKey();
  look();
  // The card holds the replacement when it is copied. The copy gets a new id, and has to carry the
  // original choice along with the replaced settings.
  const [copy] = remapPastedNodes([card()]);
  canvas.edit({ kind: 'add', nodes: [copy!] });
  renewKey();
  expect(orderOf(card(copy!.id))).toEqual(chosen);
});

test('what one chooses meanwhile is no detour, and the rest still comes back', () => {
  chooseClip();
  loseKey();
  look();
  // Chosen while Video Omni stands in. After the key returns, the model and the 12 s come back
  // from before, but 16:9 stays.
  changeSettings('card', { aspectRatio: '16:9' });
  renewKey();
  expect(orderOf(card())).toEqual({
    modelId: 'kie-kling-3.0',
    aspectRatio: '16:9',
    videoDuration: 12,
  });
  loseKey();
  look();
  // Choosing the replacement's provider by hand makes it a choice of its own, so a renewed key
  // must not bring Kling back.
  chooseModel('card', 'morlavex-gemini-omni');
  renewKey();
  expect(orderOf(card()).modelId).toBe('morlavex-gemini-omni');
});

test('a new card starts with what was chosen last, not with what took its place', () => {
  chooseClip();
  loseKey();
  look();
  // Remembers the card while Video Omni is stored on it. What has to be kept is Kling with 12 s,
  // not the 10 s of the replacement.
  rememberNodeModelSettings(card());
  renewKey();
  addCard('Video');
  expect(orderOf(card())).toMatchObject({ modelId: 'kie-kling-3.0', videoDuration: 12 });
});

test('a new card says who pays while the key of the usual model is missing, and then has that model', () => {
  chooseClip();
  loseKey();
  // This card is created when the key is already gone, so it never had the usual model itself and
  // must still know of it.
  addCard('Video');
  expect(readNotice()).toContain('Your Morlavex account pays for it.');
  look();
  renewKey();
  expect(orderOf(shownCard())).toMatchObject({ modelId: 'kie-kling-3.0', videoDuration: 12 });
  loseKey();
  const film = {
    ...made('16/9', '/library/videos/own.mp4'),
    model: 'Upload',
    isUploadedAsset: true,
  };
  // An uploaded film brings no generation settings, so the notice has to rest on the usual model
  // alone.
  canvas.open({ ...EMPTY_DOCUMENT, nodes: [makeNode('card', 'Video', film)] });
  expect(readNotice()).toContain('Your Morlavex account pays for it.');
  // The key is missing as well, but a usual model that is switched off is no longer expected, and
  // its absence needs no notice.
  switchOff(['kie-kling-3.0']);
  addCard('Video');
  expect(readNotice()).toBe('');
});

test('a new card says nothing of settings that only earlier models had', () => {
  // Each round makes a new card, and its model is remembered. The last one decides what the next
  // card starts with, and settings that only Kling had must not be reported as lost.
  for (const modelId of ['kie-kling-3.0', 'kie-kling-3.0', 'gemini-omni']) {
    addCard('Video');
    chooseModel('card', modelId);
    rememberNodeModelSettings(card());
  }
  addCard('Video');
  expect(orderOf(card()).modelId).toBe('gemini-omni');
  expect(readNotice()).toBe('');
});

// The square hero leaves a clip at 16:9. 'uncut film' has no ratio of its own and takes 9:16 from
// the film that it is cut from.
test.each([
  ['upright photo', '9:16'],
  ['wide photo', '16:9'],
  ['upright film', '9:16'],
  ['hero', '16:9'],
  ['uncut film', '9:16'],
])('a clip whose shape nobody has chosen is made from %s in %s', (id, aspectRatio) => {
  addCard('Video');
  connect(id);
  // Connecting alone sets the shape, without a look(), and disconnecting returns it to 16:9.
  expect(card().aspectRatio).toBe(aspectRatio);
  disconnect(id);
  expect(card().aspectRatio).toBe('16:9');
  // From here the shape is a choice, so the wide photo no longer changes it.
  changeSettings('card', { aspectRatio: '9:16' });
  connect('wide photo');
  expect(card().aspectRatio).toBe('9:16');
});

test('the panel of a picture says that its model takes no shape, if one was chosen', () => {
  addCard('Image');
  chooseModel('card', 'fal-seedream-5-pro');
  // No shape has been chosen yet, so there is none to miss. The notice below appears only after
  // 9:16 was chosen on another model.
  expect(readNotice()).toBe('');
  changeSettings('card', { resolution: '2K' });
  chooseModel('card', 'fal-nano-banana-2');
  changeSettings('card', { aspectRatio: '9:16' });
  const chosen = orderOf(card());
  chooseModel('card', 'fal-seedream-5-pro');
  expect(readNotice()).toBe('Seedream 5.0 Pro has no aspect ratio to choose here.');
  chooseModel('card', 'fal-nano-banana-2');
  expect(readNotice()).toBe('');
  expect(orderOf(card())).toEqual(chosen);
});

test('a clip between two pictures has the shape of the first, whichever that is', () => {
  addCard('Video');
  chooseModel('card', 'fal-seedance-2');
  ['upright photo', 'wide photo'].forEach(connect);
  look();
  expect(card().aspectRatio).toBe('9:16');
  // The first switch on offer exchanges the two pictures. The wide photo then comes first, and the
  // shape follows it.
  const [places] = getVideoSwitches(card(), getVideoSetup(card(), indexNow()));
  canvas.edit({ kind: 'patch', id: 'card', patch: places!.patch });
  look();
  expect(card().aspectRatio).toBe('16:9');
});

test.each([
  ['its sketch is deleted', () => canvas.edit({ kind: 'remove', ids: ['upright photo'] })],
  [
    'it is copied',
    () => {
      const [copy] = remapPastedNodes([card()]);
      // Removing and adding in one edit lets the copy take the id 'card', so the helpers go on
      // reading it.
      canvas.edit([
        { kind: 'remove', ids: ['card'] },
        { kind: 'add', nodes: [{ ...copy!, id: 'card' }] },
      ]);
    },
  ],
])('a picture that was made upright from a sketch stays upright after %s', (_, change) => {
  addCard('Image');
  ['hero', 'upright photo'].forEach(connect);
  look();
  expect(card().aspectRatio).toBe('9:16');
  // 768/1344 is about 0.571 and 9/16 is 0.5625, so the result is only close to 9:16. The card must
  // still read it as that shape and keep it when the square hero is its only guide.
  canvas.changeWithoutUndo({ kind: 'patch', id: 'card', patch: made('768/1344') });
  change();
  look();
  expect(card().aspectRatio).toBe('9:16');
});

test('a picture made from several keeps its shape while a better first one takes its place', () => {
  const make = () => {
    // Records the present parents in their order as the inputs of the result, which tells the card
    // later which of them the picture was made from.
    const generationInputs = card().parentIds.map((parentNodeId) => ({
      parentNodeId,
      parentNodeType: 'Image' as const,
      role: 'image',
      sourceKind: 'image',
    }));
    const patch = { ...made('768/1344'), generationInputs };
    canvas.changeWithoutUndo({ kind: 'patch', id: 'card', patch });
  };
  addCard('Image');
  ['upright photo', 'wide photo', 'square photo'].forEach(connect);
  make();
  // The wide photo now comes first, but it was already an input when the picture was made upright,
  // so the shape stays.
  disconnect('upright photo');
  expect(card().aspectRatio).toBe('9:16');
  connect('upright photo');
  make();
  expect(shownCard().aspectRatio).toBe('9:16');

  addCard('Image');
  ['upright photo', 'square photo'].forEach(connect);
  make();
  disconnect('upright photo');
  // Here the wide photo joins only after the picture was made. Once the square one is gone, it
  // leads as a new input, and the shape changes to 16:9.
  ['wide photo', 'upright photo'].forEach(connect);
  disconnect('square photo');
  expect(card().aspectRatio).toBe('16:9');
});

test.each([
  ['the first model’s shape', () => chooseModel('card', 'gemini-pro')],
  ['a shape that came from a photo', () => connect('upright photo')],
])('%s is not remembered as a choice', (_, change) => {
  addCard('Image');
  change();
  look();
  // If the shape were remembered as a choice, the wide photo could not change it on the next card.
  rememberNodeModelSettings(card());
  addCard('Image');
  connect('wide photo');
  expect(card().aspectRatio).toBe('16:9');
});

test.each([
  [undefined, 'Auto'],
  ['2K', '2K'],
])(
  'GPT Image 2 takes a size that was chosen (%s) for its care, and no other',
  (chosen, expected) => {
    setKeys(['openai', 'google']);
    addCard('Image');
    if (chosen) {
      chooseModel('card', 'gemini-pro');
      changeSettings('card', { resolution: chosen });
    }
    // The order before GPT Image 2 has to return unchanged at the end, whether its size was chosen
    // or came with the model.
    const before = orderOf(card());
    chooseModel('card', 'gpt-image-2');
    look();
    expect(card().resolution).toBe(expected);
    chooseModel('card', before.modelId!);
    expect(orderOf(card())).toEqual(before);
  },
);

test('a size that the last model brought is not for the next one', () => {
  addCard('Image');
  chooseModel('card', 'fal-seedream-5-lite');
  addCard('Image');
  // The 2K came with Seedream and was never chosen by changeSettings. The new card starts with it,
  // but the next model uses its own 1K.
  expect(card().resolution).toBe('2K');
  chooseModel('card', 'fal-nano-banana-2');
  expect(card().resolution).toBe('1K');
  addCard('Image');
  expect(orderOf(card())).toMatchObject({ modelId: 'fal-nano-banana-2', resolution: '1K' });
});

test('the model and the shape that an assistant or a recipe gives a card are not for the next one', () => {
  addCard('Image');
  chooseModel('card', 'fal-nano-banana-2');
  changeSettings('card', { aspectRatio: '4:3' });
  const chosen = orderOf(card());
  const patch = { imageModel: 'gemini-pro', aspectRatio: '9:16' };
  // setUpByOthers marks the patch as not chosen by the person, so remembering the card must pass
  // over both the model and the shape.
  canvas.edit({ kind: 'patch', id: 'card', patch: setUpByOthers(patch) });
  rememberNodeModelSettings(card());
  addCard('Image');
  expect(orderOf(card())).toEqual(chosen);
});

const MANAGED = ALL_MODEL_IDS.filter((id) => id.startsWith('morlavex-'));
const LITE = 'morlavex-nano-banana-2-lite';

// Each row gives the models that are switched off, the providers with a valid key and the model
// that a new picture gets.
test.each([
  ['the default', [], ['google'], LITE],
  ['a model of one’s own key, if the default is switched off', [LITE], ['google'], 'gemini-pro'],
  ['another Morlavex model, if there is no key', [LITE], [], 'morlavex-nano-banana-2'],
  ['one that needs a key rather than one that is switched off', MANAGED, [], 'gemini-pro'],
])('a new picture starts with %s', (_, off, keys, expected) => {
  setKeys(keys);
  if (keys.length === 0) {
    // Without the second argument, setState merges, so this adds a Google key that was found
    // invalid to the empty state.
    useProviderStatuses.setState({ google: { status: 'invalid', keyValues: {} } });
  }
  switchOff(off);
  addCard('Image');
  expect(getNodeModelId(card())).toBe(expected);
});

/** What somebody can do with a card and its surroundings without choosing a setting. */
function createSteps({ pick, chance }: Random) {
  // Steps are picked by their name, which is also noted for the message of a failed check.
  return {
    model() {
      // Stores any correction first, so the models on offer are those for the card as its panel
      // shows it.
      look();
      const shown = shownCard();
      const feed = getNodeFeed(shown, indexNow());
      const asked = { modelId: getNodeModelId(shown), resolution: shown.resolution };
      const active = getActiveModelIds();
      const { models } =
        shown.type === 'Video'
          ? getVideoChoices(asked, feed, active)
          : getImageChoices(asked.modelId, feed.inputs.length, active);
      if (models.length > 0) chooseModel('card', pick<{ id: string }>(models).id);
    },
    connect: () => connect(pick(INPUTS.slice(0, card().type === 'Video' ? 6 : 3)).id),
    disconnect: () => disconnect(pick(card().parentIds) ?? ''),
    use() {
      const [option] = getVideoSwitches(card(), getVideoSetup(card(), indexNow()));
      if (option && card().type === 'Video') {
        canvas.edit({ kind: 'patch', id: 'card', patch: option.patch });
      }
    },
    // Each provider keeps its key with a chance of 0.6, whatever it had before. Likewise, the next
    // step switches off each model with a chance of 0.3.
    keys: () => setKeys(PROVIDERS.filter(() => chance(0.6))),
    switch: () => switchOff(ALL_MODEL_IDS.filter(() => chance(0.3))),
    restart,
    look,
  };
}

function changeAnySetting({ pick }: Random) {
  // The options come from the order of the corrected card, so only values that the shown model
  // offers are tried.
  const options = getOrderOptions(getNodeOrder(shownCard(), indexNow())!);
  const valuesOf = (name: SettingOf) => triedValues(options[name]);
  // A setting with fewer than two values leaves nothing to choose. If no setting has more, the
  // card stays as it is.
  const name = pick(SETTING_NAMES.filter((one) => valuesOf(one).length > 1));
  if (name) changeSettings('card', { [name]: pick(valuesOf(name)) });
}

test('whatever is tried in between, a card orders again what it did, and never anything else than its panel shows', () => {
  for (let seed = 1; seed <= 150; seed += 1) {
    const random = createRandom(seed);
    const steps = createSteps(random);
    const done: string[] = [];
    const step = () => {
      const name = random.pick(Object.keys(steps) as (keyof typeof steps)[]);
      done.push(name);
      steps[name]();
      const isRefused = refuseOrder(card(), indexNow(), getActiveModelIds());
      // A card whose order is refused sends nothing, so it is not compared. Any other must order
      // exactly what its panel shows, even if no look() came after the step.
      if (!isRefused) expect(orderOf(card()), `${seed}: ${done}`).toEqual(orderOf(shownCard()));
    };
    // beforeEach runs once for all seeds, so the keys and switches that the last seed left are
    // reset here.
    switchOff([]);
    setKeys(PROVIDERS);
    addCard(random.pick(['Image', 'Video']));
    // These four rounds build up a card with a history of choices. The settings are changed only
    // here, not in the steps after the order is recorded.
    for (let left = 4; left > 0; left -= 1) {
      step();
      look();
      changeAnySetting(random);
    }
    const { parentIds, videoMode, frameInputs } = card();
    // The model that the person chose, which may differ from the one standing in for it at this
    // moment.
    const chosenId = getNodeModelId(asChosen(card()));
    const [enabled, keys] = [useEnabledModelIds.getState(), useProviderStatuses.getState()];
    const before = orderOf(shownCard());
    // The detour: four steps that may change the model, inputs, use, keys or switches, but never
    // choose a setting.
    for (let left = 4; left > 0; left -= 1) step();
    // Puts the surroundings back as they were, then the inputs and the use of the clip. The
    // settings are not restored by hand: they have to come back from the card itself.
    useEnabledModelIds.setState(enabled, true);
    useProviderStatuses.setState(keys, true);
    canvas.edit({ kind: 'patch', id: 'card', patch: { parentIds, videoMode, frameInputs } });
    // Chosen again only if a step has chosen another model. Otherwise the card has to find its way
    // back without help.
    if (getNodeModelId(asChosen(card())) !== chosenId) chooseModel('card', chosenId);
    expect(orderOf(shownCard()), `${seed}: ${done}`).toEqual(before);
  }
});

test('a model that is chosen while a picture is made has the shape of the inputs at once', () => {
  addCard('Image');
  connect('upright photo');
  look();
  // A card in the making is not corrected by a look, so chooseModel itself has to set the shape of
  // the photo along with the model.
  canvas.changeWithoutUndo({ kind: 'patch', id: 'card', patch: { status: 'loading' } });
  chooseModel('card', 'kie-nano-banana-pro');
  expect(card()).toMatchObject({ imageModel: 'kie-nano-banana-pro', aspectRatio: '9:16' });
});
