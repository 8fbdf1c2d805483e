import { z } from 'zod';
import { GENERATION_SETTINGS, type SettingOf, settingNamesOf } from '../generation-settings.ts';
import type { NodeType } from '../workflow-node.ts';

const text = z.string();
const filled = z.string().min(1);

/**
 * A reference to a node: its id, or the name (`clientRef`) that the assistant gave it earlier in
 * the same turn.
 */
export const nodeRef = z
  .strictObject({ nodeId: filled.optional(), clientRef: filled.optional() })
  .refine(({ nodeId, clientRef }) => nodeId ?? clientRef, 'nodeId or clientRef is required');
export type NodeRef = z.infer<typeof nodeRef>;

/** These are left to the person. */
type PersonalSetting = 'imageQuality' | 'transparentBackground';
const { grokImagineMode, thinkingLevel, klingReferenceMode } = GENERATION_SETTINGS;

const settingFields = {
  aspectRatio: text,
  resolution: text,
  variationCount: z.literal([1, 2, 4]).describe('1, 2 or 4'),
  videoDuration: z.number().describe('seconds'),
  generateAudio: z.boolean(),
  grokImagineMode: z.enum(grokImagineMode.holds),
  webSearch: z.boolean(),
  thinkingLevel: z.enum(thinkingLevel.holds),
  autoCrop: z.boolean(),
  klingReferenceMode: z.enum(klingReferenceMode.holds),
  klingFaceIntensity: z.number(),
  klingSubjectIntensity: z.number(),
} satisfies Record<Exclude<SettingOf, PersonalSetting>, z.ZodType>;

/** The settings of pictures or clips that an agent may choose. */
export const agentSettingsOf = (made: 'image' | 'video') =>
  settingNamesOf(made).filter((name) => name in settingFields) as (keyof typeof settingFields)[];

/** The fields of a node that an agent may set. */
const nodeFields = {
  title: text,
  prompt: text,
  imageModel: text,
  videoModel: text,
  videoMode: z.enum(['standard', 'frame-to-frame', 'reference', 'motion-control', 'video-edit']),
  ...settingFields,
  trimStart: z.number().describe('seconds'),
  trimEnd: z.number().describe('seconds'),
  styleId: text,
  activeStyleId: text,
  selectedVideoFrameTime: z.number().describe('seconds'),
  selectedVideoFrameSourceNodeId: text,
  referenceAssetId: text,
  referenceId: text,
  referenceKind: z.enum(['style', 'character', 'product', 'background']),
};
export type AgentNodeField = keyof typeof nodeFields;

export const nodePatch = z.strictObject(nodeFields).partial();
export type AgentNodePatch = z.infer<typeof nodePatch>;

export const AGENT_CREATABLE_NODE_TYPES = [
  'Text',
  'Image',
  'Video',
  'Video Trim',
  'Style',
  'Character',
  'Product',
  'Background',
] as const satisfies readonly NodeType[];
export type AgentNodeType = (typeof AGENT_CREATABLE_NODE_TYPES)[number];

const words: readonly AgentNodeField[] = ['title', 'prompt'];
const reference: readonly AgentNodeField[] = [
  ...words,
  'styleId',
  'referenceAssetId',
  'referenceId',
  'referenceKind',
];

const fieldsByType: { [Type in NodeType]?: readonly AgentNodeField[] } = {
  Image: [
    ...words,
    'imageModel',
    ...agentSettingsOf('image'),
    'activeStyleId',
    'selectedVideoFrameTime',
    'selectedVideoFrameSourceNodeId',
  ],
  Video: [...words, 'videoModel', 'videoMode', ...agentSettingsOf('video')],
  'Video Trim': [...words, 'trimStart', 'trimEnd'],
  Style: reference,
  Character: reference,
  Product: reference,
  Background: reference,
};

/** The fields that apply to a type of node. */
const nodeFieldsOf = (type: NodeType) => fieldsByType[type] ?? words;

/** The schema of a change to a type of node. It refuses fields that don't apply to the type. */
export const nodePatchOf = (type: NodeType) =>
  z
    .strictObject(Object.fromEntries(nodeFieldsOf(type).map((field) => [field, nodeFields[field]])))
    .partial();
