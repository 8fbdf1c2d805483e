/*
 * Turns an unknown value into a node of the canvas by parsing it with one schema. Fields differ in
 * strictness: without a valid id, type and position there is no node, a few others fall back to a
 * default, and the rest are dropped when they are wrong. Keys that the schema doesn't name are
 * stripped. A last step removes the fields that parsing left undefined.
 */
import * as z from 'zod/mini';
import { NodeStatus, NodeType, type WorkflowNode } from '../../../shared/workflow-node.ts';

/** A field that is not what it should be counts as missing. */
const optional = <Schema extends z.ZodMiniType>(schema: Schema) =>
  z.catch(z.optional(schema), undefined);

const flag = optional(z.boolean());
const number = optional(z.number());
const text = optional(z.string());
/**
 * Strict as a whole: one entry that isn't a string fails the list, so parentIds of ["a", 1]
 * becomes [] and not ["a"].
 */
const texts = z.array(z.string());

/** What the page may load: the library and the web, and no file of the computer. */
const LOADABLE = /^(?:\/?library\/|app:\/\/library\/|https?:\/\/|data:(?:image|video|audio)\/)/i;
const mediaUrl = z.string().check(z.regex(LOADABLE));

/** Values that can be written down, as cards do with some of them. */
const plainRecord = z.record(
  z.string(),
  z.catch(z.optional(z.union([z.string(), z.number(), z.boolean()])), undefined),
);

/**
 * Used for the node itself, for each entry of carouselSettings and for the settings of the last
 * video. Each field catches its own error, so a bad one is lost without taking the others along.
 */
const imageSettings = {
  imageModel: text,
  aspectRatio: text,
  resolution: text,
  imageQuality: text,
  transparentBackground: flag,
  variationCount: number,
  webSearch: flag,
  thinkingLevel: optional(z.enum(['low', 'high'])),
  klingReferenceMode: optional(z.enum(['subject', 'face'])),
  klingFaceIntensity: number,
  klingSubjectIntensity: number,
};

/**
 * The entries are strict and only the list is optional: a single entry with an order other than
 * "start" or "end" discards all frame inputs.
 */
const frameInputs = optional(
  z.array(z.object({ nodeId: z.string(), order: z.enum(['start', 'end']) })),
);

/**
 * Shared by the node and lastVideoGenerationSettings, so a setting added here is read in both
 * places.
 */
const videoSettings = {
  videoModel: text,
  videoDuration: number,
  generateAudio: flag,
  videoMode: optional(
    z.enum([
      ...(['standard', 'frame-to-frame', 'reference'] as const),
      ...(['motion-control', 'video-edit', 'draft-enhance'] as const),
    ]),
  ),
  frameInputs,
  grokImagineMode: optional(z.enum(['fun', 'normal', 'spicy'])),
  autoCrop: flag,
};

/**
 * Where the optional wrapper stands decides how much a bad value costs. One refused address in
 * resultUrls drops the whole list, but an entry of imageVariations loses only its url and keeps
 * its place. Values out of range are dropped, not clamped: a customWidth of 99 vanishes instead of
 * becoming 100.
 */
const fields = {
  id: z.string().check(z.minLength(1)),
  type: z.enum(NodeType),
  x: z.number(),
  y: z.number(),
  prompt: z.catch(z.string(), ''),
  model: z.catch(z.string(), ''),
  status: z.catch(z.enum(NodeStatus), 'idle'),
  parentIds: z.catch(texts, []),

  title: text,
  calloutCode: text,
  groupId: text,
  customWidth: optional(z.number().check(z.gte(100), z.lte(5000))),
  promptChips: optional(z.array(z.looseObject({ prompt: z.string() }))),
  textMode: text,
  isPromptExpanded: flag,
  promptImproved: flag,
  lastImprovedPrompt: text,
  recommendedModelIds: optional(texts),
  linkUrl: optional(z.string().check(z.regex(/^https?:\/\//i))),
  linkPreviewStatus: text,
  linkPreview: optional(z.intersection(z.object({ url: z.string() }), plainRecord)),
  ...imageSettings,
  ...videoSettings,
  styleId: text,
  activeStyleId: text,

  resultUrl: optional(mediaUrl),
  resultUrls: optional(z.array(mediaUrl)),
  carouselIndex: optional(z.int().check(z.gte(0))),
  imageVariations: optional(
    z.array(
      z.object({
        status: z.enum(['generating', 'success', 'failed']),
        url: optional(mediaUrl),
        cancelled: flag,
      }),
    ),
  ),
  resultAspectRatio: text,
  resultAspectRatios: optional(texts),
  carouselSettings: optional(z.array(z.object({ prompt: text, ...imageSettings }))),
  lastFrame: optional(mediaUrl),
  lastVideoGenerationSettings: optional(
    z.object({ prompt: text, ...imageSettings, ...videoSettings }),
  ),
  inputUrl: optional(mediaUrl),
  isUploadedAsset: flag,
  uploadedAssetMimeType: text,
  isEditedAsset: flag,
  audioViewMode: text,
  providerGeneration: optional(
    z.intersection(z.object({ providerId: z.string(), modelId: z.string() }), plainRecord),
  ),

  selectedVideoFrameUrl: optional(mediaUrl),
  selectedVideoFrameTime: number,
  selectedVideoFrameSourceNodeId: text,
  trimStart: number,
  trimEnd: number,
  linkedVideoNodeId: text,
  generationInputs: optional(
    z.array(
      z.object({
        parentNodeId: z.string(),
        parentNodeType: z.enum(NodeType),
        role: z.string(),
        sourceKind: z.string(),
        sourceOutputIndex: number,
        sourceUrl: optional(mediaUrl),
        sourceTimeSeconds: number,
      }),
    ),
  ),
  referenceId: text,
  referenceAssetId: text,
  referenceKind: optional(z.enum(['style', 'character', 'product', 'background'])),
  referenceSpec: z.optional(z.unknown()),
  referenceVersion: z.optional(z.unknown()),
  referenceSourceNodeId: text,
  referenceSourcePrompt: text,

  errorMessage: text,
  generationErrorDetails: optional(plainRecord),
  generationSettledAt: number,
};

/** Of the canvas that it comes from, or made anew by the one that it comes to. */
type LeftBehind =
  | 'imageArrayConnections'
  | 'detectedFaces'
  | 'faceDetectionStatus'
  | 'generationStartTime'
  | 'generationCancelable'
  | 'generationRecoveryLabel';

/**
 * The type check demands an entry for each field of WorkflowNode that LeftBehind doesn't name. A
 * new field of the node therefore has to be added either to the schema or to LeftBehind before
 * this compiles.
 */
const foreignNode = z.object(
  fields satisfies Record<Exclude<keyof WorkflowNode, LeftBehind>, unknown>,
);

/** A node from outside as the canvas may trust it; nothing when it is no node at all. */
export function readForeignNode(value: unknown): WorkflowNode | undefined {
  // safeParse reports failure in its result instead of throwing, and data is then undefined. Null
  // or an unknown type thus leads to undefined here.
  const { data } = foreignNode.safeParse(value);
  return data && withoutGaps(data as WorkflowNode);
}

/**
 * A caught field remains as a key with the value undefined. Taking it out makes a refused title
 * look like one that was never there. Only the node's own keys are filtered, not those of nested
 * objects.
 */
const withoutGaps = (node: WorkflowNode) =>
  Object.fromEntries(
    Object.entries(node).filter(([, value]) => value !== undefined),
  ) as never as WorkflowNode;
