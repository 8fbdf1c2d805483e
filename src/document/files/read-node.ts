import * as z from 'zod/mini';
import { fieldsOf } from '../../../shared/fields.ts';
import { GENERATION_SETTINGS, type SettingOf } from '../../../shared/generation-settings.ts';
import { toLibraryUrl } from '../../../shared/library-url.ts';
import { parseAspectRatioLabel } from '../../../shared/models/aspect-ratio.ts';
import {
  isNodeAtWork,
  NodeStatus,
  NodeType,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { readGenerations } from '../results/result-generations.ts';

// The page's content policy forbids code that is generated at run time.
z.config({ jitless: true });

/** An invalid value counts as missing. */
export const optional = <Schema extends z.ZodMiniType>(schema: Schema) =>
  z.catch(z.optional(schema), undefined);

/** A list without its invalid items. */
export const listOf = <Schema extends z.ZodMiniType>(item: Schema) =>
  z.pipe(
    z.array(optional(item)),
    z.transform((items) => items.filter((one) => one !== undefined)),
  );

/** A list whose items are identified by their index. Invalid ones are replaced instead of removed. */
const listInPlace = <Schema extends z.ZodMiniType>(item: Schema, other: () => z.output<Schema>) =>
  z.array(z.catch(item, other));

const flag = optional(z.boolean());
const text = optional(z.string());
/** Longer texts would slow the window down, and nobody could read them. */
const shortText = z.string().check(z.maxLength(10_000));
export const label = optional(shortText);

/** Short, since ids are also used in file names and are sent to language models. */
const nodeId = z.string().check(z.minLength(1), z.maxLength(120));

const upTo = (most: number) => z.number().check(z.gte(0), z.lte(most));
const seconds = optional(upTo(1e6));
const wholeUpTo = (most: number) => optional(z.int().check(z.gte(0), z.lte(most)));
/** The largest time that a `Date` can hold, in milliseconds. */
const time = optional(upTo(8.64e15));
/** A coordinate. The limits leave enough room for any canvas and avoid rounding errors. */
export const place = z.catch(z.number().check(z.gte(-1e7), z.lte(1e7)), 0);

/**
 * The allowed addresses for media: the library, web links and inline data, but no other files of the
 * computer.
 */
const LOADABLE = /^(?:\/library\/|https?:\/\/|data:(?:image|video|audio)\/)/i;
const mediaUrl = z.pipe(
  z.pipe(z.string(), z.transform(toLibraryUrl)),
  z.string().check(z.regex(LOADABLE)),
);

const ratio = shortText.check(
  z.refine((value) => {
    const shape = parseAspectRatioLabel(value) ?? 1;
    return shape > 0.01 && shape < 100;
  }),
);

const settings = {
  aspectRatio: optional(ratio),
  resolution: label,
  imageQuality: label,
  transparentBackground: flag,
  videoDuration: seconds,
  generateAudio: flag,
  variationCount: wholeUpTo(1000),
  grokImagineMode: optional(z.enum(GENERATION_SETTINGS.grokImagineMode.holds)),
  webSearch: flag,
  autoCrop: flag,
  thinkingLevel: optional(z.enum(GENERATION_SETTINGS.thinkingLevel.holds)),
  klingReferenceMode: optional(z.enum(GENERATION_SETTINGS.klingReferenceMode.holds)),
  klingFaceIntensity: optional(upTo(1000)),
  klingSubjectIntensity: optional(upTo(1000)),
} satisfies Record<SettingOf, z.ZodMiniType>;

const settingName = z.enum(Object.keys(GENERATION_SETTINGS) as [SettingOf]);
/** Settings that can't be read are left out, while null means that the node had none. */
const heldSettings = z.pipe(
  z.record(z.string(), z.unknown()),
  z.transform((held) =>
    Object.fromEntries(
      Object.entries(settings).flatMap(([name, rule]) => {
        const value = held[name] === null ? null : rule.parse(held[name]);
        return value === undefined ? [] : [[name, value]];
      }),
    ),
  ),
);
const choice = z.looseObject({
  modelId: label,
  settings: optional(heldSettings),
  unchosen: optional(listOf(settingName)),
  added: optional(listOf(settingName)),
  // Older projects have a list of settings here.
  byOthers: optional(z.coerce.boolean()),
  variant: label,
});

const frameOrder = z.enum(['start', 'end']);

const generationChoices = {
  ...settings,
  imageModel: label,
  videoModel: label,
  videoMode: optional(
    z.enum([
      'standard',
      'frame-to-frame',
      'reference',
      'motion-control',
      'video-edit',
      'draft-enhance',
    ]),
  ),
  frameInputs: optional(listOf(z.looseObject({ nodeId: shortText, order: frameOrder }))),
  choice: optional(choice),
};
const resultSettings = z.looseObject({ prompt: text, ...generationChoices });

const stackedItem = z.looseObject({
  nodeId: shortText,
  calloutCode: label,
  parentIds: z.catch(listOf(shortText), []),
  children: z.catch(
    listOf(z.looseObject({ nodeId: shortText, parentIndex: z.int(), order: optional(frameOrder) })),
    [],
  ),
  original: optional(z.lazy(() => node)),
});

const providerGeneration = z.looseObject({
  providerId: shortText,
  modelId: shortText,
  generatedAt: label,
  apiModelId: label,
  providerTaskId: label,
  providerTaskKind: label,
  interactionId: label,
  draftId: label,
  statefulEditable: flag,
});

/** Details are shown and compared as text, which not every object can become. */
const errorDetails = z.catchall(
  z.object({ providerId: label }),
  optional(z.union([z.string(), z.number(), z.boolean()])),
);

const fields = {
  id: z.catch(nodeId, () => crypto.randomUUID()),
  type: z.enum(NodeType),
  x: place,
  y: place,
  prompt: z.catch(z.string(), ''),
  model: z.catch(shortText, ''),
  status: z.catch(z.enum(NodeStatus), 'idle'),
  parentIds: z.catch(listOf(nodeId), []),

  title: label,
  calloutCode: optional(z.string().check(z.regex(/^[1-9]\d{0,8}[A-Z]{0,6}$/))),
  groupId: label,
  customWidth: optional(z.number().check(z.gte(100), z.lte(5000))),
  fittedWidth: optional(z.number().check(z.gte(100), z.lte(5000))),
  promptChips: optional(listOf(z.looseObject({ prompt: z.string() }))),
  textMode: label,
  isPromptExpanded: flag,
  promptImproved: flag,
  lastImprovedPrompt: text,
  recommendedModelIds: optional(listOf(shortText)),
  linkUrl: optional(shortText.check(z.regex(/^https?:\/\//i))),
  linkPreviewStatus: label,
  linkPreview: optional(
    z.looseObject({
      url: shortText,
      title: label,
      siteName: label,
      description: label,
      imageUrl: text,
      faviconUrl: text,
      supportReason: label,
    }),
  ),
  ...generationChoices,
  styleId: label,
  activeStyleId: label,

  resultUrl: optional(mediaUrl),
  resultUrls: optional(listOf(mediaUrl)),
  carouselIndex: wholeUpTo(1000),
  imageVariations: optional(
    listOf(
      z.looseObject({
        status: z.enum(['generating', 'success', 'failed']),
        url: optional(mediaUrl),
        cancelled: flag,
      }),
    ),
  ),
  resultAspectRatio: optional(ratio),
  resultAspectRatios: optional(listInPlace(ratio, () => '16/9')),
  carouselSettings: optional(listInPlace(resultSettings, () => ({}))),
  imageArrayConnections: optional(
    listInPlace(stackedItem, () => ({ nodeId: crypto.randomUUID(), parentIds: [], children: [] })),
  ),
  firstFrame: optional(mediaUrl),
  lastFrame: optional(mediaUrl),
  lastVideoGenerationSettings: optional(resultSettings),
  inputUrl: optional(mediaUrl),
  isUploadedAsset: flag,
  uploadedAssetMimeType: label,
  isEditedAsset: flag,
  audioViewMode: label,
  detectedFaces: optional(z.array(z.unknown())),
  faceDetectionStatus: label,
  providerGeneration: optional(providerGeneration),
  resultGenerations: optional(listOf(z.looseObject({ resultUrl: mediaUrl, providerGeneration }))),

  selectedVideoFrameUrl: optional(mediaUrl),
  selectedVideoFrameTime: seconds,
  selectedVideoFrameSourceNodeId: label,
  trimStart: seconds,
  trimEnd: seconds,
  linkedVideoNodeId: label,
  generationInputs: optional(
    listOf(
      z.looseObject({
        parentNodeId: shortText,
        parentNodeType: z.enum(NodeType),
        role: shortText,
        sourceKind: shortText,
        sourceOutputIndex: wholeUpTo(1000),
        sourceUrl: optional(mediaUrl),
        sourceTimeSeconds: seconds,
      }),
    ),
  ),
  generationTextCount: wholeUpTo(1000),
  generationTextHashes: optional(listOf(z.int())),
  referenceId: label,
  referenceAssetId: label,
  referenceKind: optional(z.enum(['style', 'character', 'product', 'background'])),
  referenceSpec: z.optional(z.unknown()),
  referenceVersion: z.optional(z.unknown()),
  referenceSourceNodeId: label,
  referenceSourcePrompt: text,

  errorMessage: text,
  generationErrorDetails: optional(errorDetails),
  generationJobId: label,
  generationStartTime: time,
  generationSettledAt: time,
  generationCancelable: flag,
  generationRecoveryLabel: label,
};

/** The fields that hold one entry for each result, in the same order. */
const LISTS_BY_RESULT = [
  'resultUrls',
  'resultAspectRatios',
  'carouselSettings',
  'imageArrayConnections',
];

/** Removes results with an invalid address, together with their entries in the other lists. */
function withoutLostResults(value: unknown) {
  const given = fieldsOf(value);
  const { resultUrl, resultUrls, carouselIndex, imageVariations } = given;
  const isReadable = (url: unknown) => mediaUrl.safeParse(url).success;
  const isKept = Array.isArray(resultUrls) ? resultUrls.map(isReadable) : [];
  if (!isKept.includes(false)) return value;
  const keep = (list: unknown) =>
    Array.isArray(list) ? list.filter((_, index) => isKept[index] ?? true) : list;
  const isPlace = Number.isInteger(carouselIndex) && !Array.isArray(imageVariations);
  return {
    ...given,
    resultUrl: [resultUrl, ...(resultUrls as unknown[])].find(isReadable),
    ...Object.fromEntries(LISTS_BY_RESULT.map((field) => [field, keep(given[field])])),
    ...(isPlace && {
      carouselIndex: isKept.slice(0, Number(carouselIndex)).filter(Boolean).length,
    }),
  };
}

/** Each known field has its rule. Fields of later versions stay as they are. */
const node: z.ZodMiniType = z.looseObject(
  fields satisfies Record<keyof WorkflowNode, z.ZodMiniType>,
);
const rules = new Map<string, z.ZodMiniType>(Object.entries(fields));
/**
 * The fields that every node needs. Only these and the given ones are checked, since a large project has
 * thousands of nodes.
 */
const needed = [...rules].flatMap(([name, rule]) => {
  const { success, data } = rule.safeParse(undefined);
  return success && data === undefined ? [] : name;
});

/** A text or a link that was waiting for an answer: after a restart nobody waits for it any more. */
const settleWait = (node: WorkflowNode) =>
  (node.type === 'Text' || node.type === 'Link') && isNodeAtWork(node)
    ? { ...node, status: 'idle' as const, generationCancelable: undefined }
    : node;

/**
 * A link that somebody else may have written is not opened by itself: its site would learn who opens the
 * project. The card waits for a click.
 */
const settleLink = (node: WorkflowNode) =>
  node.linkPreviewStatus === 'loading' ? { ...node, linkPreviewStatus: 'idle' } : node;

/** Reads a node from a file or from the clipboard. Undefined when this version doesn't know its type. */
export function readNode(value: unknown): WorkflowNode | undefined {
  const given = fieldsOf(withoutLostResults(value));
  const read: [string, unknown][] = [];
  for (const name of new Set([...needed, ...Object.keys(given)])) {
    const field = Object.hasOwn(given, name) ? given[name] : undefined;
    const { success, data } = rules.get(name)?.safeParse(field) ?? { success: true, data: field };
    if (!success) return undefined;
    if (data !== undefined) read.push([name, data]);
  }
  return settleLink(settleWait(readGenerations(Object.fromEntries(read) as never as WorkflowNode)));
}
