import * as z from 'zod/mini';
import { fieldsOf } from '../../../shared/fields.ts';
import { GENERATION_SETTINGS, type SettingOf } from '../../../shared/generation-settings.ts';
import { toLibraryUrl } from '../../../shared/library-url.ts';
import { parseAspectRatio } from '../../../shared/models/aspect-ratio.ts';
import {
  isNodeAtWork,
  NodeStatus,
  NodeType,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { readGenerations } from '../results/result-generations.ts';

// The page's content policy allows no code that is written at run time.
z.config({ jitless: true });

/** A field that is not what it should be counts as missing. */
export const optional = <Schema extends z.ZodMiniType>(schema: Schema) =>
  z.catch(z.optional(schema), undefined);

/** Without the items that are not what they should be. */
export const listOf = <Schema extends z.ZodMiniType>(item: Schema) =>
  z.pipe(
    z.array(optional(item)),
    z.transform((items) => items.filter((one) => one !== undefined)),
  );

/** Items that are told apart by their place: another one stands in for what is not as it should be. */
const listInPlace = <Schema extends z.ZodMiniType>(item: Schema, other: () => z.output<Schema>) =>
  z.array(z.catch(item, other));

const flag = optional(z.boolean());
const text = optional(z.string());
/** Longer ones would hold the window up, and nobody could read them. */
const shortText = z.string().check(z.maxLength(10_000));
export const label = optional(shortText);

/** Also names files, and is told to the assistant's model again and again. */
const nodeId = z.string().check(z.minLength(1), z.maxLength(120));

const upTo = (most: number) => z.number().check(z.gte(0), z.lte(most));
const seconds = optional(upTo(1e6));
const count = optional(z.int().check(z.gte(0), z.lte(1000)));
const strength = optional(upTo(1000));
/** The last millisecond that a date can name. */
const time = optional(upTo(8.64e15));
/** Far enough for any canvas, and near enough to reckon with. */
export const place = z.catch(z.number().check(z.gte(-1e7), z.lte(1e7)), 0);

/** What may stand for media: the library, data and links to the web, but no other file of a computer. */
const LOADABLE = /^(?:\/library\/|https?:\/\/|data:(?:image|video|audio)\/)/i;
const mediaUrl = z.pipe(
  z.pipe(z.string(), z.transform(toLibraryUrl)),
  z.string().check(z.regex(LOADABLE)),
);

const ratio = shortText.check(
  z.refine((value) => {
    const shape = parseAspectRatio(value) ?? 1;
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
  variationCount: count,
  grokImagineMode: optional(z.enum(GENERATION_SETTINGS.grokImagineMode.holds)),
  webSearch: flag,
  autoCrop: flag,
  thinkingLevel: optional(z.enum(GENERATION_SETTINGS.thinkingLevel.holds)),
  klingReferenceMode: optional(z.enum(GENERATION_SETTINGS.klingReferenceMode.holds)),
  klingFaceIntensity: strength,
  klingSubjectIntensity: strength,
} satisfies Record<SettingOf, z.ZodMiniType>;

const frameOrder = z.enum(['start', 'end']);

const generationChoices = {
  ...settings,
  imageModel: label,
  videoModel: label,
  videoMode: optional(
    z.enum([
      ...(['standard', 'frame-to-frame', 'reference'] as const),
      ...(['motion-control', 'video-edit', 'draft-enhance'] as const),
    ]),
  ),
  frameInputs: optional(listOf(z.looseObject({ nodeId: shortText, order: frameOrder }))),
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
  carouselIndex: count,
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
        sourceOutputIndex: count,
        sourceUrl: optional(mediaUrl),
        sourceTimeSeconds: seconds,
      }),
    ),
  ),
  referenceId: label,
  referenceAssetId: label,
  referenceKind: optional(z.enum(['style', 'character', 'product', 'background'])),
  referenceSpec: z.optional(z.unknown()),
  referenceVersion: z.optional(z.unknown()),
  referenceSourceNodeId: label,
  referenceSourcePrompt: text,

  errorMessage: text,
  generationErrorDetails: optional(z.looseObject({ providerId: label })),
  generationJobId: label,
  generationStartTime: time,
  generationSettledAt: time,
  generationCancelable: flag,
  generationRecoveryLabel: label,
};

/** What belongs to one result stands at its place in each of these. */
const LISTS_BY_RESULT = [
  ...(['resultUrls', 'resultAspectRatios'] as const),
  ...(['carouselSettings', 'imageArrayConnections'] as const),
];

/** A result whose address can't be read goes with all that belongs to it. */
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

/** Every field has its rule; those that only a later version knows stay as they are. */
const node: z.ZodMiniType = z.looseObject(
  fields satisfies Record<keyof WorkflowNode, z.ZodMiniType>,
);
const rules = new Map<string, z.ZodMiniType>(Object.entries(fields));
/** What no node is without. Most have few of the others, and a large project has thousands of nodes. */
const needed = [...rules].flatMap(([name, rule]) => {
  const { success, data } = rule.safeParse(undefined);
  return success && data === undefined ? [] : name;
});

/** What it was waiting for comes no more: nobody asks for it again. */
const settleWait = (node: WorkflowNode) =>
  (node.type === 'Text' || node.type === 'Link') && isNodeAtWork(node)
    ? { ...node, status: 'idle' as const, generationCancelable: undefined }
    : node;

/**
 * A node from a file or from the clipboard as the canvas may trust it; nothing when it is of no kind
 * that this version knows.
 */
export function readNode(value: unknown): WorkflowNode | undefined {
  const given = fieldsOf(withoutLostResults(value));
  const read: [string, unknown][] = [];
  for (const name of new Set([...needed, ...Object.keys(given)])) {
    const field = Object.hasOwn(given, name) ? given[name] : undefined;
    const { success, data } = rules.get(name)?.safeParse(field) ?? { success: true, data: field };
    if (!success) return undefined;
    if (data !== undefined) read.push([name, data]);
  }
  return settleWait(readGenerations(Object.fromEntries(read) as never as WorkflowNode));
}
