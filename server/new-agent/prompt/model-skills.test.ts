/*
 * Holds the written skills for models against the catalog. Catalog entries are grouped by the
 * skill that `resolveModelSkillId` finds for them, and from each group the expected limits section
 * is generated and compared word for word. The free text above that section is searched for sizes
 * and amounts that no model in the group allows. A change in the catalog can therefore fail these
 * tests until the skill's text is adapted.
 */
import { expect, test } from 'vitest';
import { getWithheldOptions } from '../../../shared/catalog/withheld-options.ts';
import {
  getVideoReferenceAudioLimit,
  getVideoReferenceImageLimit,
  getVideoReferenceTotalLimit,
  getVideoReferenceVideoLimit,
  IMAGE_MODELS,
  type ImageModelEntry,
  VIDEO_MODELS,
  type VideoModelEntry,
} from '../../../shared/providers.ts';
import { resolveModelSkillId } from './model-skills.ts';
import { loadTrustedSkillById, TRUSTED_SKILL_IDS } from './skills.ts';

type Entry = ImageModelEntry | VideoModelEntry;

const MODEL_SKILL_IDS = TRUSTED_SKILL_IDS.filter((id) => id.startsWith('model-'));

// Models without a skill are left out by `?? []`, and skills that no catalog model uses are
// accepted. The test fails when a pattern leads to an id that has no skill.
test('every model that has a skill finds it', () => {
  const wanted = [...VIDEO_MODELS, ...IMAGE_MODELS].flatMap(
    ({ id, name }) => resolveModelSkillId(id, name) ?? [],
  );
  expect(MODEL_SKILL_IDS).toEqual(expect.arrayContaining([...new Set(wanted)]));
});

/**
 * The lines that a model's skill must contain, made from the catalog. After a change of the
 * catalog, the test shows the new ones.
 */
test.each(MODEL_SKILL_IDS)('%s names the limits that its model has in the catalog', (skillId) => {
  // Without the heading, `limits` is undefined. That is right only for a skill whose model is not
  // in the catalog, where `describeLimits` also returns undefined.
  const [advice = '', limits] =
    loadTrustedSkillById(skillId).instructions.split('\n\n## Limits\n\n');
  expect(limits).toEqual(describeLimits(skillId));
  expect(advice.split('\n').flatMap((line) => findWrongNumbers(line, skillId))).toEqual([]);
});

const servedWith = <Model extends Entry>(models: readonly Model[], skillId: string) =>
  models.filter(({ id, name }) => resolveModelSkillId(id, name) === skillId);

/** Undefined for a model that no provider offers. */
function describeLimits(skillId: string) {
  const videos = servedWith(VIDEO_MODELS, skillId);
  const images = servedWith(IMAGE_MODELS, skillId);
  // One video model is enough to choose the video lines; the image lines are for skills without
  // any.
  const lines = videos.length
    ? [
        `Starts from: ${compare(videos, startsOf)}`,
        `References: ${compare(videos, ({ id }) => [describeReferences(id)])}`,
        `Seconds: ${compare(videos, ({ durations }) => [describeRange(durations)])}`,
        `Resolutions: ${compare(videos, resolutionsOf)}`,
        `Ratios: ${compare(videos, ratiosOf)}`,
        `Sound switch: ${compare(videos, soundSwitchOf)}`,
      ]
    : [
        `Input pictures: ${compare(images, ({ maxInputImages }) => [`${maxInputImages}`])}`,
        `Resolutions: ${compare(images, resolutionsOf)}`,
        `Ratios: ${compare(images, ratiosOf)}`,
      ];
  return videos.length + images.length ? lines.map((line) => `- ${line}`).join('\n') : undefined;
}

/**
 * Providers with the same options share a line. Their names are left out if all providers have
 * them.
 */
function compare<Model extends Entry>(
  models: readonly Model[],
  optionsOf: (model: Model) => readonly string[],
) {
  // A provider that serves several models of the group would be ambiguous, so their ids are used
  // instead.
  const nameOf = ({ id, provider }: Model) =>
    models.filter((other) => other.provider === provider).length > 1 ? id : provider;
  // Names the smaller side. If three of four models have an option, the text is "(not D)"; with
  // two of four it is "(only A, B)", since a tie goes to `only`.
  const describeServices = (option: string) => {
    const having = models.filter((model) => optionsOf(model).includes(option));
    const lacking = models.filter((model) => !having.includes(model));
    if (lacking.length === 0) return '';
    return lacking.length < having.length
      ? ` (not ${lacking.map(nameOf).join(', ')})`
      : ` (only ${having.map(nameOf).join(', ')})`;
  };
  // Options with the same suffix are joined. If A and B have 720p and only A has 1080p, the result
  // is "720p; 1080p (only A)". Empty options are dropped, so a group without any gives "none".
  const options = new Set(models.flatMap(optionsOf).filter(Boolean));
  const groups = [...Map.groupBy(options, describeServices)];
  return groups.map(([services, same]) => same.join(', ') + services).join('; ') || 'none';
}

const startsOf = (model: VideoModelEntry) =>
  [
    model.supportsTextToVideo && 'text',
    model.supportsImageToVideo && 'start frame',
    model.supportsMultiImage && 'start and end frame',
    model.supportsVideoEdit && 'clip to edit',
    model.supportsVideoExtend && 'clip to extend',
  ].filter((start) => typeof start === 'string');

const soundSwitchOf = ({ supportsAudio }: VideoModelEntry) =>
  supportsAudio ? ['`generateAudio`'] : [];

/**
 * The space in `'0 '` matters: "0 clips" is left out, but "10 clips" stays.
 */
const describeReferences = (modelId: string) =>
  [
    `${getVideoReferenceImageLimit(modelId)} pictures`,
    `${getVideoReferenceVideoLimit(modelId)} clips`,
    `${getVideoReferenceAudioLimit(modelId)} sounds`,
    `${getVideoReferenceTotalLimit(modelId)} in all`,
  ]
    .filter((limit) => !limit.startsWith('0 '))
    .join(', ');

/**
 * 4, 5, 6, 7 becomes "4 to 7", while 5, 10 stays a list, and so does 5, 6, because a range needs
 * at least three numbers without a gap.
 */
function describeRange(numbers: readonly number[]) {
  const [first = 0] = numbers;
  const isWhole = numbers.length > 2 && numbers.every((number, index) => number === first + index);
  return isWhole ? `${first} to ${numbers.at(-1)}` : numbers.join(', ');
}

/**
 * Withheld options count as not offered, so a skill that mentions one fails.
 */
const resolutionsOf = ({ id, resolutions }: Entry) =>
  resolutions.filter((option) => !getWithheldOptions(id).resolutions?.includes(option));

const ratiosOf = ({ id, aspectRatios }: Entry) =>
  aspectRatios.filter((option) => !getWithheldOptions(id).aspectRatios?.includes(option));

/**
 * Finds ratios such as 16:9 or 2.35:1, and resolutions such as 720p or 2K in either case. The
 * lookbehind keeps a match from starting inside a longer number.
 */
const SIZE = /(?<![\d:])\d+(?:\.\d+)?:\d+(?:\.\d+)?|\b(?:\d{3,4}p|\d(?:\.\d)?K)\b/gi;
/**
 * Only the number directly before the word counts: "5 to 10 seconds" is checked for 10.
 */
const AMOUNT = /\b(\d+) (seconds|pictures|clips|sounds)\b/g;

/** A line may also describe another model, if it names that model's skill. */
function findWrongNumbers(line: string, skillId: string) {
  const skillIds = [skillId, ...(line.match(/model-[a-z\d-]+/g) ?? [])];
  const videos = skillIds.flatMap((id) => servedWith(VIDEO_MODELS, id));
  const images = skillIds.flatMap((id) => servedWith(IMAGE_MODELS, id));
  const sizes = [...videos, ...images]
    .flatMap((model) => [...resolutionsOf(model), ...ratiosOf(model)])
    .map((size) => size.toLowerCase());
  const amounts: Record<string, number[]> = {
    seconds: videos.flatMap(({ durations }) => durations),
    pictures: [
      ...videos.map(({ id }) => getVideoReferenceImageLimit(id)),
      ...images.map(({ maxInputImages }) => maxInputImages),
    ],
    clips: videos.map(({ id }) => getVideoReferenceVideoLimit(id)),
    sounds: videos.map(({ id }) => getVideoReferenceAudioLimit(id)),
  };
  // Sizes must be in the catalog exactly, but amounts may be lower than the highest one. For an
  // image skill `seconds` is empty, and `Math.max()` of nothing is -Infinity, so every stated
  // duration is reported.
  return [
    ...(line.match(SIZE) ?? []).filter((size) => !sizes.includes(size.toLowerCase())),
    ...[...line.matchAll(AMOUNT)].flatMap(([amount, count, kind]) =>
      Number(count) > Math.max(...amounts[kind!]!) ? amount : [],
    ),
  ];
}
