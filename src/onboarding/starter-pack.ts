/*
 * Builds a blueprint from one finished picture and three video nodes that wait to be generated
 * from it, and gives it to an account as a reward. The samples are copied into the library first,
 * because the picture node and the cover need their addresses. A mark in localStorage for each
 * account and the module's handledFor keep the reward from being given twice, and a failed attempt
 * is started again after ten seconds.
 */
import { MORLAVEX_VIDEO_OMNI_MODEL } from '../../shared/morlavex-managed-models.ts';
import { callShell } from '../backend/shell.ts';
import { fetchBlueprints } from '../workflow/blueprints.ts';
import { QUICKSTART_TUTORIAL, TUTORIAL_EXAMPLE_PROMPTS } from './quickstart.ts';
import { copySampleToLibrary } from './samples.ts';

/**
 * An existing reward is recognised by this name too: with another name, an account without a mark
 * would be given a second one.
 */
const NAME = 'Chrome Hummingbird Motion';
const GROUP = { id: 'starter-hummingbird-group', label: 'Cinematic Motion Starter Pack' };
const IMAGE_ID = 'starter-hummingbird-image';
const RETRY_MS = 10_000;

const SHOTS = [
  {
    id: 'starter-hummingbird-push-in',
    title: 'Slow push-in',
    prompt: 'Slow push-in with restrained subject motion and drifting atmosphere.',
  },
  {
    id: 'starter-hummingbird-orbit',
    title: 'Gentle orbit',
    prompt: 'Gentle 20° orbit with stable subject framing and controlled parallax.',
  },
  {
    id: 'starter-hummingbird-locked-macro',
    title: 'Locked macro',
    prompt: 'Locked macro frame with subtle environmental motion and crisp focal detail.',
  },
];

async function describeStarterPack() {
  const { assets } = QUICKSTART_TUTORIAL;
  const prompt = TUTORIAL_EXAMPLE_PROMPTS.image;
  const coverUrl = await copySampleToLibrary(assets.thumbnail, 'images', prompt);
  const pictureUrl = await copySampleToLibrary(assets.image, 'images', prompt);
  const common = { aspectRatio: '16:9', groupId: GROUP.id };
  const picture = {
    id: IMAGE_ID,
    type: 'Image',
    title: 'Chrome hummingbird',
    x: 0,
    y: 0,
    status: 'success',
    prompt,
    resultUrl: pictureUrl,
    resultUrls: [pictureUrl],
    // It was not generated here, so generating the group makes only the clips.
    isUploadedAsset: true,
    model: 'Banana Pro',
    imageModel: 'gemini-pro',
    parentIds: [],
    ...common,
  };
  // The shots stand in one column beside the picture, the middle one level with it: the indexes 0,
  // 1 and 2 give y = -320, 0 and 320.
  const clips = SHOTS.map((shot, index) => ({
    ...shot,
    type: 'Video',
    x: 440,
    y: (index - 1) * 320,
    status: 'idle',
    resolution: '720p',
    videoDuration: 5,
    parentIds: [IMAGE_ID],
    // Every account has this model, and the lesson has used it.
    model: 'Kling',
    videoModel: MORLAVEX_VIDEO_OMNI_MODEL.id,
    ...common,
  }));
  const nodes = [picture, ...clips];
  return {
    name: NAME,
    description:
      'Cinematic Motion Starter Pack: slow push-in, gentle 20° orbit, and locked macro motion recipes.',
    sourceGroupLabel: GROUP.label,
    coverUrl,
    nodes,
    groups: [{ ...GROUP, nodeIds: nodes.map(({ id }) => id) }],
  };
}

/** Remembers that an account has had the reward, so that a deleted one doesn't come back. */
const keyOf = (accountId: string) =>
  `morlavex.onboarding.starter-pack.${encodeURIComponent(accountId)}`;

let handledFor: string | undefined;
let retry: ReturnType<typeof setTimeout> | undefined;

/**
 * Adds the tutorial's reward to the account's blueprints. It is added only once, however often this is
 * called.
 */
export async function seedStarterPackBlueprint(accountId: string | undefined) {
  clearTimeout(retry);
  if (!accountId || handledFor === accountId) return;
  // Set before the first await, so that a second call for the same account returns above while
  // this one still runs.
  handledFor = accountId;
  try {
    if (localStorage.getItem(keyOf(accountId))) return;
    const blueprints = await callShell('list-blueprints');
    // Creating may have succeeded before fetchBlueprints failed. The next attempt then finds the
    // name in the list and only sets the mark.
    if (!blueprints.some(({ name }) => name === NAME)) {
      const pack = await describeStarterPack();
      // Another account may have signed in meanwhile.
      if (handledFor !== accountId) return;
      await callShell('create-blueprint', pack);
      await fetchBlueprints();
    }
    localStorage.setItem(keyOf(accountId), 'given');
  } catch (error) {
    console.warn('Starter Pack Blueprint will retry later:', error);
    if (handledFor !== accountId) return;
    // Without this the retry would return at the top, as the account would still count as handled.
    handledFor = undefined;
    retry = setTimeout(() => seedStarterPackBlueprint(accountId), RETRY_MS);
  }
}
