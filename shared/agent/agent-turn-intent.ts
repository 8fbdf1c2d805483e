import { textOf, withoutUndefined } from '../fields.ts';
import { splitModelTagSegments } from '../model-tags.ts';
import { leavesDoubt, mayConcernSeveral, spokenWords } from './message-words.ts';
import type { NamedControl, TurnIntent } from './run.ts';
import { findWishes, isRefused, type Wish } from './setting-wishes.ts';

/**
 * The settings that a message names explicitly: models, length, aspect ratio, resolution and so on.
 */
export function parseTurnIntent(message: unknown): TurnIntent {
  const words = spokenWords(message);
  const models = parseModelTags(textOf(message));
  const wishes = Object.entries({ ...models, ...findControls(words) });
  const valuesOf = (found: readonly Wish[]) => [...new Set(found.map(({ value }) => value))];
  const named = wishes.filter(([, found]) => valuesOf(found).length > 1);
  const isAboutOne = !mayConcernSeveral(words) && !leavesDoubt(words);
  const certain = wishes.filter(
    ([, found]) =>
      isAboutOne && valuesOf(found).length === 1 && found.some(({ isClear }) => isClear),
  );
  return {
    ...withoutUndefined({
      imageModel: models.imageModel.at(-1)?.value,
      videoModel: models.videoModel.at(-1)?.value,
    }),
    ...parseControlIntent(message),
    ...(named.length > 0 && {
      named: Object.fromEntries(named.map(([field, found]) => [field, valuesOf(found)])),
    }),
    ...(certain.length > 0 && { certain: certain.map(([field]) => field as NamedControl) }),
  };
}

const ASKS_FOR_MODEL = /\b(?:use|using|with|take|try)\s*$/i;

/** The model tags of a text. A tag without a kind counts for both images and videos. */
function parseModelTags(text: string) {
  const imageModel: Wish[] = [];
  const videoModel: Wish[] = [];
  const segments = splitModelTagSegments(text);
  const wordsAt = (place: number) => {
    const segment = segments[place];
    return segment?.type === 'text' ? `${spokenWords(segment.text)} ` : '';
  };
  for (const [place, segment] of segments.entries()) {
    const value = segment.type === 'model-tag' && segment.id?.trim();
    if (!value) continue;
    const before = wordsAt(place - 1);
    if (isRefused(before, wordsAt(place + 1))) continue;
    const wish = { value, isClear: ASKS_FOR_MODEL.test(before) };
    if (segment.kind !== 'video') imageModel.push(wish);
    if (segment.kind !== 'image') videoModel.push(wish);
  }
  return { imageModel, videoModel };
}

/**
 * A length in seconds. "50s" to "90s" without a space are decades, since no clip is that long. "Waits
 * for 3 seconds" and "the first 2 seconds" are moments, and "5 seconds longer" is a difference.
 */
const DURATION =
  /(?<!\d|\d[.:]|\b(?:for|in|after|within|every|another|add|first|last|by)\s+(?:the\s+)?)(?![5-9]0s\b)(\d{1,2}(?:\.\d+)?)\s*-?\s*(?:seconds|second|secs|sec|s)\b(?!'|\s+(?:longer|shorter|more|less|later|earlier|ago|to|into)\b)/gi;
/** Ages and decades, such as "in her 30s" and "the late 20s", which are not lengths. */
const AGE_OR_DECADE =
  /\b(?:(?:her|his|their|my|your|our)\s+(?:(?:early|mid|late)[\s-]+)?|(?:early|mid|late|roaring)[\s-]+)[1-9]0s\b|\bthe\s+[1-9]0s\b(?!\s+(?:clip|video|film|version|shot|one)\b)/gi;
const ASPECT_RATIO = /\b(21:9|16:9|9:16|4:3|3:4|1:1)\b/g;
/** "We have 4k followers" and "it costs 2k" are numbers. */
const RESOLUTION =
  /(?<![$€£]\s*|\bcosts?\s+)\b(4k|2k|1080p|720p|768p|480p)\b(?!\s+(?:people|fans|followers|subscribers|users|views|likes|credits|dollars|euros|pounds|bucks|words|steps|years)\b)/gi;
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

/** False for what the person refuses, as in "don't use motion control". */
function isWished(words: string, pattern: RegExp) {
  const found = pattern.exec(words);
  if (!found) return undefined;
  const end = found.index + found[0].length;
  return !isRefused(words.slice(0, found.index), words.slice(end));
}

export function parseControlIntent(value: unknown): TurnIntent {
  const words = spokenWords(value);
  const { videoDuration, aspectRatio, resolution } = findControls(words);
  const duration = videoDuration.at(-1)?.value;
  const isSilent = NO_AUDIO.some((pattern) => isWished(words, pattern));
  return withoutUndefined({
    videoDuration: duration === undefined ? undefined : Number(duration),
    aspectRatio: aspectRatio.at(-1)?.value,
    resolution: resolution.at(-1)?.value,
    videoMode: VIDEO_MODES.find(([pattern]) => isWished(words, pattern))?.[1],
    generateAudio: isSilent ? false : isWished(words, AUDIO),
  });
}

const findControls = (words: string) => ({
  // "20 seconds in four shots" is the length of the whole film, which the assistant divides between
  // the shots.
  videoDuration: SEVERAL_CLIPS.test(words)
    ? []
    : findWishes(words.replace(AGE_OR_DECADE, ''), DURATION),
  aspectRatio: findWishes(words, ASPECT_RATIO),
  resolution: findWishes(words, RESOLUTION),
});

const TOLD_FIELDS = [
  'imageModel',
  'videoModel',
  'videoDuration',
  'aspectRatio',
  'resolution',
  'videoMode',
  'generateAudio',
] as const;

export function formatTurnIntentForPrompt(intent: TurnIntent) {
  const chosen = TOLD_FIELDS.filter((field) => (intent[field] ?? '') !== '');
  const tell = (field: (typeof TOLD_FIELDS)[number]) =>
    intent.named?.[field as NamedControl]?.join(' or ') ?? intent[field];
  const told = chosen.map((field) => `${field}=${tell(field)}`).join(', ');
  return `Turn selections: ${told || 'none'}.`;
}
