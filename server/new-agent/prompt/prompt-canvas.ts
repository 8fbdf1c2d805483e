/*
 * Turns the canvas data sent by the window into lines of text for the prompt: selection, nodes,
 * edges, reference assets and enabled models. The data is unchecked, so each value passes through
 * `fieldsOf`, `listOf` or a similar helper before its content is used. `describeCanvas` writes the
 * state of the canvas, while `enabledModels` picks the model lists that `describeModels` then
 * writes. `formatGraphEdges` also serves the description of earlier turns, so both name a
 * connection in the same way.
 */
import type {
  AgentCanvasContext,
  AgentCanvasNode,
  AgentReferenceAsset,
  CanvasCapabilities,
  EnabledModelSummary,
  NodeAffordances,
  VideoCapability,
} from '../../../shared/agent/canvas-context.ts';
import { listShownNodes } from '../../../shared/agent/shown-prompts.ts';
import { fieldsOf, listOf, textOf, type Unchecked } from '../../../shared/fields.ts';
import { compact, labelled, labelledQuote, listed, quote, section, word } from './prompt-text.ts';

/**
 * Counted after duplicates are removed. The edges that come first in the list are kept.
 */
const MOST_EDGES = 40;
const MOST_ASSETS = 40;

/** The canvas as the window has described it. Older descriptions have `connections`. */
type GivenCanvas = Unchecked<AgentCanvasContext & { connections: unknown }>;

/** Describes the canvas as it was when the turn began. */
export function describeCanvas(canvas: GivenCanvas) {
  const nodes: Unchecked<AgentCanvasNode>[] = listOf(canvas.nodes).map(fieldsOf);
  const affordances = fieldsOf(canvas.nodeAffordances);
  const selectedIds = listOf(canvas.selectedNodeIds);
  // Decides which nodes are listed and how much of each prompt is shown. With 50 nodes and 30 of
  // them shown, a line says that 20 more exist, so that the model does not take the list for the
  // whole canvas.
  const shown = listShownNodes(canvas);
  // The same connection may be recorded in up to three places. They are simply put together here,
  // because `formatGraphEdges` drops the repeats.
  const edges = formatGraphEdges([
    ...listOf(canvas.edges),
    ...listOf(canvas.connections),
    ...nodes.flatMap(({ id, parentIds }) =>
      listOf(parentIds).map((parentId) => ({ parentId, childId: id })),
    ),
  ]);
  return [
    `Selected node IDs: ${listed(selectedIds.map(word))}.`,
    ...section(
      'Canvas nodes:',
      shown.map(({ node, prompt, isCut }) => {
        const can: Unchecked<NodeAffordances> = fieldsOf(affordances[String(node.id)]);
        // The shown prompt replaces the node's own. The mark for a cut prompt must stay, since the
        // rules for the model refer to it.
        const described = describeNode({ ...node, prompt }, Boolean(can.hasResult));
        return isCut ? `${described} (cut off)` : described;
      }),
    ),
    ...(nodes.length > shown.length
      ? [
          `${nodes.length - shown.length} more nodes are on the canvas but not in this list. Ask the user to select those that matter.`,
        ]
      : []),
    ...section('Canvas edges:', edges.slice(0, MOST_EDGES)),
    ...section(
      'Reference assets, by their referenceAssetId:',
      listOf(canvas.availableReferenceAssets)
        .slice(0, MOST_ASSETS)
        .map(fieldsOf)
        .map(describeAsset),
    ),
  ];
}

const describeAsset = ({ id, referenceKind, name }: Unchecked<AgentReferenceAsset>) =>
  `${word(id)}: ${word(referenceKind)} ${quote(compact(name))}`;

/**
 * The parts bring their own leading space, so they are joined with nothing between them. A
 * duration that is not a finite number, even "5" as a string, is left out.
 */
function describeNode(node: Unchecked<AgentCanvasNode>, hasResult: boolean) {
  const title = compact(node.title);
  return [
    `${word(node.id)}: ${node.type}`,
    labelled('callout', node.calloutCode),
    labelled('status', node.status),
    hasResult ? ' result=present' : '',
    labelled('model', node.videoModel || node.imageModel || node.model),
    labelled('duration', Number.isFinite(node.videoDuration) ? node.videoDuration : undefined),
    labelled('aspect', node.aspectRatio),
    labelled('resolution', node.resolution),
    labelled('mode', node.videoMode),
    labelled('audio', node.generateAudio),
    title && ` ${quote(title)}`,
    labelledQuote('prompt', textOf(node.prompt)),
  ].join('');
}

/**
 * The connections as "parent->child", each once, from any of the forms in which records store them.
 */
export function formatGraphEdges(edges: readonly unknown[]) {
  const formatted = edges.map(fieldsOf).flatMap((edge) => {
    // The first form that is present wins: `sourceId`, then `parentId`, then `source`. An edge
    // without text for both ends is dropped.
    const source = textOf(edge.sourceId ?? edge.parentId ?? endOf(edge.source));
    const target = textOf(edge.targetId ?? edge.childId ?? endOf(edge.target));
    return source && target ? `${word(source)}->${word(target)}` : [];
  });
  return [...new Set(formatted)];
}

/**
 * An end may be an object with a `nodeId` or the id itself.
 */
const endOf = (end: unknown) => fieldsOf(end).nodeId ?? end;

/**
 * The left word is what the model reads after `inputModes=`. The rules for storyboards rely on
 * `reference`, so the two texts must agree.
 */
const INPUT_MODES = [
  ['text', 'supportsTextToVideo'],
  ['image', 'supportsImageToVideo'],
  ['frame-to-frame', 'supportsMultiImage'],
  ['reference', 'supportsReferenceImages'],
  ['video-edit', 'supportsVideoEdit'],
] as const;

/**
 * Chooses the source for images and videos separately. The summary is used only when the full list
 * is empty or absent; the two are never merged.
 */
export function enabledModels(canvas: GivenCanvas) {
  const { imageModels, videoModels }: Unchecked<CanvasCapabilities> = fieldsOf(canvas.capabilities);
  const { image, video }: Unchecked<EnabledModelSummary> = fieldsOf(canvas.enabledModelSummary);
  const either = (known: unknown, summary: unknown) =>
    listOf(listOf(known).length ? known : summary).map(fieldsOf);
  return { image: either(imageModels, image), video: either(videoModels, video) };
}

export const describeModels = ({ image, video }: ReturnType<typeof enabledModels>) => [
  ...section('Enabled image models:', image.map(describeModel)),
  ...section('Enabled video models:', video.map(describeModel)),
];

/**
 * Empty parts are filtered out, so a `maxReferenceImages` of 0 is not mentioned. Ratios and
 * resolutions are given even when their lists are empty, and input modes only for the kind
 * `video`.
 */
function describeModel(model: Unchecked<VideoCapability>) {
  const aliases = listOf(model.aliases);
  const modes = INPUT_MODES.filter(([, supports]) => model[supports]).map(([mode]) => mode);
  return [
    `${model.provider} > ${model.name || model.id}`,
    `id=${model.id}`,
    model.kind && `kind=${model.kind}`,
    aliases.length > 0 && `aliases=${listed(aliases, ',')}`,
    `ratios=${listed(listOf(model.aspectRatios), ',')}`,
    `resolutions=${listed(listOf(model.resolutions), ',')}`,
    Array.isArray(model.durations) && `durations=${listed(model.durations, ',')}`,
    model.kind === 'video' && `inputModes=${listed(modes, ',')}`,
    model.maxReferenceImages && `maxReferenceImages=${model.maxReferenceImages}`,
  ]
    .filter(Boolean)
    .join(' | ');
}
