/*
 * Turns one entry of a transaction into a complete node and adds it to the draft. The entry is
 * first bound to the intent of the turn, then its type and its reference asset are checked. The
 * node is built from defaults with the entry's settings laid over them, and those settings are
 * then validated against the built node. The node is added last, so a refused entry leaves none
 * behind.
 */
import { bindTurnIntentToCreateNode } from '../../../shared/agent/bind-turn-intent.ts';
import type { CanvasCapabilities } from '../../../shared/agent/canvas-context.ts';
import type { AgentNodePatch } from '../../../shared/agent/node-schema.ts';
import { SETTING_NAMES } from '../../../shared/generation-settings.ts';
import type { LibraryAsset } from '../../../shared/library-documents.ts';
import { snapOption } from '../../../shared/models/nearest-option.ts';
import { feedFrom } from '../../../shared/models/node-feed.ts';
import { getVideoOptions } from '../../../shared/models/video-choices.ts';
import { deriveShortNodeTitle } from '../../../shared/node-title.ts';
import { isReferenceNodeType, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { readNode } from '../files/read-node.ts';
import { describeReference, referenceNode } from '../files/reference-node.ts';
import { getDefaultNodeFields } from '../node-factory.ts';
import { selectVideoFrame } from '../results/video-moment.ts';
import { findCapability, validateNodePatch, validateReferencePatch } from './patch-rules.ts';
import type { TransactionDraft } from './transaction-draft.ts';
import { refuseIf } from './transaction-result.ts';
import type { CreateNodeEntry } from './transaction-schema.ts';

/** Adds a node and answers its id. */
export function applyCreateNode(given: CreateNodeEntry, draft: TransactionDraft): string {
  const { capabilities, referenceAssets, turnIntent } = draft;
  // From here on only the bound entry counts; the given one may differ from it.
  const entry = bindTurnIntentToCreateNode(given, turnIntent, capabilities);
  const { clientRef, type, settings } = entry;
  // The id comes from the draft by clientRef, in the same way as when a repeated createNodes
  // operation is answered without creating anything.
  const id = draft.name(clientRef);
  refuseIf(
    capabilities.supportedNodeTypes.includes(type)
      ? undefined
      : `Node type "${type}" is not supported`,
    'nodeTypeUnsupported',
  );
  const isReference = isReferenceNodeType(type);
  const asset = isReference ? findAsset(entry, referenceAssets) : undefined;
  refuseIf(
    isReference && !asset
      ? `Reference node "${clientRef}" requires an existing referenceAssetId`
      : undefined,
    'referenceAssetMissing',
  );

  const node = buildAgentNode(entry, id, asset, capabilities);
  // The node already contains the settings, so they are checked together with the defaults around
  // them. A requested model is compared with the default shape too, for example. The model ids go
  // along with the refusal, so that the agent can pick another one.
  if (settings) {
    const objection =
      validateNodePatch(node, settings, capabilities) ??
      validateReferencePatch(node, settings, draft.nodes(), referenceAssets);
    refuseIf(objection, 'modelCapabilityRejected', {
      imageModels: capabilities.imageModels.map((model) => model.id),
      videoModels: capabilities.videoModels.map((model) => model.id),
    });
  }
  draft.change({ kind: 'add', nodes: [node] });
  return id;
}

/** The reference of a new node. One in the settings has priority, as in the other fields. */
const findAsset = (
  { referenceAssetId, settings }: CreateNodeEntry,
  assets: readonly LibraryAsset[],
) =>
  assets.find(({ id }) => id === settings?.referenceAssetId) ??
  assets.find(({ id }) => id === referenceAssetId);

function buildAgentNode(
  entry: CreateNodeEntry,
  id: string,
  asset: LibraryAsset | undefined,
  capabilities: CanvasCapabilities,
): WorkflowNode {
  const { type, position, settings = {} } = entry;
  const defaults = getDefaultSettings(entry, capabilities);
  // Remembers which settings were filled in rather than asked for. If the defaults bring shape,
  // size and length and the settings name only a size, then shape and length are listed, as far as
  // SETTING_NAMES has them.
  const unchosen = SETTING_NAMES.filter((name) => name in defaults && !(name in settings));
  const chosen = { ...defaults, ...settings };
  const model = chosen.imageModel ?? chosen.videoModel;
  // An empty title or prompt counts as missing here, so the one from the settings gets its turn.
  const title = deriveShortNodeTitle(
    entry.title || settings.title,
    entry.prompt || settings.prompt,
    type,
    asset?.name,
  );
  // Created in the same way as from the library, so that its picture can be used by other nodes.
  const reference = asset && referenceNode(describeReference(asset), position);
  // The order of the spreads matters. The general values come first and give way to those of the
  // reference, whose id, type and title are then replaced by the node's own. The chosen settings
  // come near the end, so a prompt or title in them beats the one of the entry.
  const node = readNode({
    status: 'idle',
    aspectRatio: '16:9',
    resolution: '1024x1024',
    parentIds: [],
    ...reference,
    id,
    type,
    title,
    ...position,
    prompt: entry.prompt ?? reference?.prompt ?? '',
    model: model ?? '',
    // In the other mode, the card would show suggestions instead of the text.
    ...(type === 'Text' && { textMode: 'editing' }),
    ...chosen,
    ...(model && { choice: { unchosen, byOthers: true } }),
  }) as WorkflowNode;
  // Without a time, the frame at 0 seconds is meant. The clip is only an id at this point; whether
  // it exists and is a video is checked later by validateReferencePatch.
  const { selectedVideoFrameSourceNodeId: clipId, selectedVideoFrameTime: seconds = 0 } = settings;
  return clipId ? { ...node, ...selectVideoFrame(node, clipId, seconds) } : node;
}

/**
 * The requested model or else a recommended one, with the shape and size of a new card as far as the
 * model offers them.
 */
function getDefaultSettings(
  { type, settings }: CreateNodeEntry,
  { imageModels, videoModels }: CanvasCapabilities,
): AgentNodePatch {
  // An unknown requested model doesn't fall back to the recommended one. The defaults stay empty,
  // the requested id remains in the settings, and validateNodePatch then refuses it as unknown.
  const choose = <Model extends (typeof imageModels)[number] | (typeof videoModels)[number]>(
    models: readonly Model[],
    modelId: string | undefined,
  ) =>
    modelId
      ? findCapability(models, modelId)
      : (models.find(({ recommended }) => recommended) ?? models[0]);
  const card = getDefaultNodeFields(type);
  const sizeFor = (model: { aspectRatios?: string[]; resolutions?: string[] }) => ({
    aspectRatio: snapOption(card.aspectRatio, model.aspectRatios),
    resolution: snapOption(card.resolution, model.resolutions),
  });
  if (type === 'Image') {
    const model = choose(imageModels, settings?.imageModel);
    return model ? { imageModel: model.id, ...sizeFor(model) } : {};
  }
  // Types other than Image and Video have no model and get no defaults.
  const model = type === 'Video' ? choose(videoModels, settings?.videoModel) : undefined;
  if (!model) return {};
  // The length is settled before the size, because the sizes on offer depend on it. A requested
  // length is taken as it is here and compared with the model's durations during validation.
  const videoDuration = settings?.videoDuration ?? model.durations?.[0];
  const resolutions = sizesForLength(model, videoDuration);
  return { videoModel: model.id, ...sizeFor({ ...model, resolutions }), videoDuration };
}

/** The sizes in which the model makes clips of this length. Some models make short clips only small. */
function sizesForLength(
  { id, resolutions = [] }: CanvasCapabilities['videoModels'][number],
  seconds: number | undefined,
) {
  // If a model offers 5 and 10 seconds in its small size but only 5 in its large one, a length of
  // 10 leaves the small size.
  const fitting = resolutions.filter((resolution) =>
    getVideoOptions({ modelId: id, resolution }, feedFrom([])).durations.some(
      (length) => length === seconds,
    ),
  );
  // If no size fits, or no length is known, all sizes are kept, so that a default size can still
  // be picked.
  return fitting.length > 0 ? fitting : resolutions;
}
