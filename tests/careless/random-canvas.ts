/*
 * Builds a random but repeatable canvas, and defines the model capabilities that the canvas, the
 * stage and the played requests share. Texts are made first, then pictures, then clips, since a
 * clip may take one of the pictures as its parent. Once all cards exist they are indexed together,
 * their settings are repaired against that index, and they are laid out in a grid. Since the
 * choices come from the given random source, changing the number or order of draws changes the
 * canvas that a seed gives.
 */
import type { ImageCapability, VideoCapability } from '../../shared/agent/canvas-context.ts';
import { isImportedNode, type WorkflowNode } from '../../shared/workflow-node.ts';
import { buildCanvasCapabilities } from '../../src/agents/canvas-capabilities.ts';
import { withRepairedSettings } from '../../src/document/changes/find-repair.ts';
import { indexNodes } from '../../src/document/node-index.ts';
import { makeNode } from '../kit/make-node.ts';
import type { Random } from '../kit/random.ts';

const MODELS = [
  'morlavex-nano-banana-2',
  'morlavex-nano-banana-2-lite',
  'fal-nano-banana-2',
  'morlavex-veo-3.1-fast',
  'morlavex-gemini-omni-1.1',
  'fal-veo-3.1',
];

/** Models that the person's account pays for, and some that need a key of their own. */
export const CAPABILITIES = buildCanvasCapabilities({
  enabledModels: MODELS,
  validatedProviderIds: ['morlavex', 'fal'],
});

/**
 * The same models as in the capabilities, so that repairs and refusals go by what the assistant is
 * told it can use.
 */
export const ACTIVE_MODELS: ReadonlySet<string> = new Set(CAPABILITIES.enabledModelIds);

/**
 * Titles for pictures and clips. At most four pictures and three clips take one each, so twelve
 * places are enough; raising those counts beyond twelve together would leave cards without a
 * title.
 */
const PLACES = [
  'Harbour',
  'Night market',
  'Old bridge',
  'Lighthouse',
  'Tea garden',
  'Snow field',
  'Railway yard',
  'Rooftop',
  'Greenhouse',
  'Empty pool',
  'Corner shop',
  'Salt flats',
];
const TEXTS = ['Script', 'Shot list', 'Letter to the team', 'Narration'];
const SENTENCES = [
  'A gull circles over the masts while the ropes creak in the wind.',
  'Somebody has left a lantern on the step, and it still burns.',
  'The water is so still that the sky seems to lie on the ground.',
  'Two children carry a crate of oranges past the ferry.',
  'Far behind, a train sounds once and is gone.',
  'The light comes from the left, low and warm, with long shadows.',
];

/** A canvas of texts, pictures and clips: some finished, some waiting, some of the person's own. */
export function createRandomCanvas(random: Random): readonly WorkflowNode[] {
  const { pick, chance, between } = random;
  const left = [...PLACES];
  // Removes the place it returns, so no title, and no id made from it, occurs twice. The drawn
  // number has to stay below the length, or there is nothing to remove.
  const take = () => left.splice(Math.floor(between(0, left.length)), 1)[0]!;
  /** Some are longer than what the assistant is shown of a card. */
  const words = (title: string, most: number) =>
    [
      `${title}.`,
      ...Array.from({ length: Math.floor(between(0, most)) }, () => pick(SENTENCES)),
    ].join(chance(0.2) ? '\n\n' : ' ');
  // Only the length matters: with a most of 4 it is 0 to 4. The entries are undefined, but map
  // still visits them.
  const count = (most: number) => Array.from({ length: Math.floor(between(0, most + 1)) });

  const texts = TEXTS.filter(() => chance(0.4)).map((title) =>
    makeNode(idOf(title), 'Text', { title, prompt: words(title, 30), textMode: 'editing' }),
  );
  const pictures = count(4).map((): WorkflowNode => {
    const title = take();
    const id = idOf(title);
    if (chance(0.2)) return importedPicture(id, title);
    const made = {
      title,
      prompt: words(title, 4),
      ...settingsOf(pick(CAPABILITIES.imageModels), pick),
    };
    return makeNode(id, 'Image', chance(0.6) ? { ...made, ...finished(`${id}.png`) } : made);
  });
  const clips = count(3).map((): WorkflowNode => {
    const title = take();
    const id = idOf(title);
    // Undefined for a clip that is made from words alone.
    const source = chance(0.4) ? pick(pictures) : undefined;
    const made = {
      title,
      prompt: words(title, 4),
      parentIds: source ? [source.id] : [],
      ...settingsOf(pick(CAPABILITIES.videoModels), pick),
    };
    // A clip can't be finished before the picture it is made from. Imported pictures have the
    // status success too, so they count as ready.
    const isReady = !source || source.status === 'success';
    return makeNode(
      id,
      'Video',
      isReady && chance(0.6) ? { ...made, ...finished(`${id}.mp4`) } : made,
    );
  });
  const nodes = [...texts, ...pictures, ...clips];
  const index = indexNodes(nodes);
  // Four cards to a row, 600 apart: the sixth has place 5, and so x 600, y 600 and the callout
  // code 6. Imported pictures keep their settings, as they weren't generated by a model.
  return nodes.map((node, place) => ({
    ...(isImportedNode(node) ? node : withRepairedSettings(node, index, ACTIVE_MODELS)),
    x: (place % 4) * 600,
    y: Math.floor(place / 4) * 600,
    calloutCode: String(place + 1),
  }));
}

/**
 * "Night market" becomes node-night-market. Ids are unique only as long as titles are.
 */
const idOf = (title: string) => `node-${title.toLowerCase().replaceAll(' ', '-')}`;

const finished = (file: string): Partial<WorkflowNode> => ({
  status: 'success',
  resultUrl: `/library/images/${file}`,
  generationSettledAt: 1,
});

const importedPicture = (id: string, title: string) =>
  makeNode(id, 'Image', {
    title,
    prompt: `${title}.jpg`,
    model: 'Upload',
    isUploadedAsset: true,
    ...finished(`${id}.jpg`),
  });

function settingsOf(
  model: ImageCapability | VideoCapability,
  pick: Random['pick'],
): Partial<WorkflowNode> {
  // Each value is picked from the model's own lists, so that a card starts with settings its model
  // offers.
  const common = {
    model: model.id,
    aspectRatio: pick(model.aspectRatios ?? []),
    resolution: pick(model.resolutions ?? []),
  };
  return model.kind === 'image'
    ? { ...common, imageModel: model.id }
    : { ...common, videoModel: model.id, videoDuration: pick(model.durations ?? []) };
}
