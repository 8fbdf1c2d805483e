import { textOf, withoutUndefined } from '../fields.ts';
import { splitModelTagSegments } from '../model-tags.ts';
import type { NamedControl, TurnIntent } from './run.ts';

export type ExecutionIntent = 'generate' | 'setup_only';

/**
 * The settings that a message names explicitly: models, length, aspect ratio, resolution and so on.
 */
export function parseTurnIntent(message: unknown): TurnIntent {
  const text = textOf(message);
  const models = parseModelTags(text);
  const all = { ...models, ...findControls(text) };
  const named = Object.entries(all).filter(
    ([, values]) => new Set<string | number>(values).size > 1,
  );
  return {
    ...withoutUndefined({
      imageModel: models.imageModel.at(-1),
      videoModel: models.videoModel.at(-1),
    }),
    ...parseControlIntent(message),
    ...(named.length > 0 && { named: Object.fromEntries(named) }),
  };
}

/** The model tags of a text. A tag without a kind counts for both images and videos. */
function parseModelTags(text: string) {
  const imageModel: string[] = [];
  const videoModel: string[] = [];
  for (const segment of splitModelTagSegments(text)) {
    const id = segment.type === 'model-tag' && segment.id?.trim();
    if (!id) continue;
    if (segment.kind !== 'video') imageModel.push(id);
    if (segment.kind !== 'image') videoModel.push(id);
  }
  return { imageModel, videoModel };
}

/** A length in seconds. "50s" to "90s" without a space are decades, since no clip is that long. */
const DURATION = /(?<!\d)(?![5-9]0s\b)(\d{1,2}(?:\.\d+)?)\s*-?\s*(?:seconds|second|secs|sec|s)\b/gi;
/** Ages and decades, such as "in her 30s" and "the late 20s", which are not lengths. */
const AGE_OR_DECADE =
  /\b(?:(?:her|his|their|my|your|our)\s+(?:(?:early|mid|late)[\s-]+)?|(?:early|mid|late|roaring)[\s-]+)[1-9]0s\b|\bthe\s+[1-9]0s\b(?!\s+(?:clip|video|film|version|shot|one)\b)/gi;
const ASPECT_RATIO = /\b(21:9|16:9|9:16|4:3|3:4|1:1)\b/g;
const RESOLUTION = /\b(4k|2k|1080p|720p|768p|480p)\b/gi;
const SEVERAL_CLIPS =
  /\b(?:[2-9]|[1-9]\d|two|three|four|five|six|seven|eight|nine|ten|several)\s+(?:\S+\s+){0,2}(?:shots|scenes|clips|videos)\b/i;

const VIDEO_MODES = [
  [/\bframe[- ]to[- ]frame\b/i, 'frame-to-frame'],
  [/\bmotion[- ]control\b/i, 'motion-control'],
  [/\bvideo[- ]edit\b/i, 'video-edit'],
  [/\breference\s+mode\b/i, 'reference'],
] as const;

/** Ways to ask for a silent clip. "Muted colours" and "a silent forest" must not match. */
const NO_AUDIO = [
  /\b(?:no|without|disable)\s+audio\b/i,
  /\b(?:silent|muted)\s+(?:\S+\s+)?(?:clip|video|film|movie|version|audio|sound)s?\b/i,
  /\b(?:clips?|videos?|films?|movies?|audio|sound|it|them)\s+(?:(?:is|are|be|stays?|should be)\s+)?(?:silent|muted)\b/i,
  /(?:^|[,;.])\s*(?:and\s+)?(?:silent|muted)\s*(?:$|[,;.!])/i,
];
const AUDIO = /\b(?:with|generate|native|enable)\s+audio\b/i;

export function parseControlIntent(value: unknown): TurnIntent {
  const text = textOf(value);
  const intent: TurnIntent = {};
  // The last value counts, since people correct themselves: "16:9, no, 9:16".
  const { videoDuration, aspectRatio, resolution } = findControls(text);
  Object.assign(
    intent,
    withoutUndefined({
      videoDuration: videoDuration.at(-1),
      aspectRatio: aspectRatio.at(-1),
      resolution: resolution.at(-1),
    }),
  );
  const videoMode = VIDEO_MODES.find(([pattern]) => pattern.test(text))?.[1];
  if (videoMode) intent.videoMode = videoMode;
  if (NO_AUDIO.some((pattern) => pattern.test(text))) intent.generateAudio = false;
  else if (AUDIO.test(text)) intent.generateAudio = true;
  return intent;
}

function findControls(text: string) {
  const find = (pattern: RegExp, words = text) =>
    [...words.matchAll(pattern)].map(([, value = '']) => value);
  // "20 seconds in four shots" is the length of the whole film, which the assistant divides between
  // the shots.
  const durations = SEVERAL_CLIPS.test(text) ? [] : find(DURATION, text.replace(AGE_OR_DECADE, ''));
  return {
    videoDuration: durations.map(Number),
    aspectRatio: find(ASPECT_RATIO),
    resolution: find(RESOLUTION),
  };
}

/**
 * What may follow "don't generate" when it declines the generation. "Don't generate any people" is
 * about the picture.
 */
const NOTHING_ELSE =
  /(?=\s*(?:$|[.,;:!?)]|(?:it|them|this|that|these|those|anything|yet|now|until|before|and|but|just|please)\b|(?:(?:the|any)\s+)?(?:queue|generations?|nodes?|images?|pictures?|clips?|videos?|shots?|films?)\b))/
    .source;
const DECLINES_GENERATION = [
  new RegExp(
    `\\b(?:do\\s+not|don't|dont|never|without)\\s+(?:generat(?:e|ing)|queue(?:ing)?|queuing|run(?:ning)?|render(?:ing)?)\\b${NOTHING_ELSE}`,
    'i',
  ),
  /\bno\s+(?:generation|generating|queue(?:ing)?|render(?:ing)?)\b/i,
  /\bset\s?up\s+only\b/i,
  /\b(?:only|just)\s+(?:set\s?up|create|build|add)\s+(?:(?:the|an?)\s+)?nodes?\b/i,
];
const NAMES_GENERATION = /\b(?:generat(?:e|ing)|queue|re-?run|render(?:ing)?|run)\b/i;
const NAMES_NODES = /\bnodes?\b/i;

/**
 * Whether the message asks for results or only for nodes. Asking for a subject means wanting to see
 * it; only a message about nodes, or one that declines a generation, wants no results.
 */
export function parseExecutionIntent(message: unknown): ExecutionIntent {
  const text = textOf(message);
  if (DECLINES_GENERATION.some((pattern) => pattern.test(text))) return 'setup_only';
  if (NAMES_GENERATION.test(text)) return 'generate';
  return NAMES_NODES.test(text) ? 'setup_only' : 'generate';
}

const TOLD_FIELDS = [
  ...(['imageModel', 'videoModel', 'videoDuration', 'aspectRatio', 'resolution'] as const),
  ...(['videoMode', 'generateAudio'] as const),
];

export function formatTurnIntentForPrompt(intent: TurnIntent) {
  const chosen = TOLD_FIELDS.filter((field) => (intent[field] ?? '') !== '');
  const tell = (field: (typeof TOLD_FIELDS)[number]) =>
    intent.named?.[field as NamedControl]?.join(' or ') ?? intent[field];
  const told = chosen.map((field) => `${field}=${tell(field)}`).join(', ');
  return `Turn selections: ${told || 'none'}.`;
}
