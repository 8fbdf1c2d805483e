/*
 * Supplies what the transaction tests share: a fixed set of models with different limits, a canvas
 * built from given nodes, and a shortcut that applies operations to a canvas with these models.
 * The shortcut spreads its last argument over the defaults, so a test can replace the capabilities
 * or the call id, or add assets. Tests rely on the exact limits, so changing a model here changes
 * which operations they see refused.
 */
import type { CanvasCapabilities } from '../../../shared/agent/canvas-context.ts';
import { NodeType, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { type CanvasDocument, EMPTY_DOCUMENT } from '../document.ts';
import { applyCanvasTransaction } from './apply-transaction.ts';
import type { AppliedTransaction, FailedTransaction } from './transaction-result.ts';

/**
 * The model's entry below and the rule tests both use this constant, so their ids can't drift
 * apart. The entry sets no support for references, and yet those tests expect one image together
 * with one video to be accepted.
 */
export const MOTION_CONTROL = 'pika-kling-3-motion-control';

/** An image model that takes several pictures, one that takes none, and a video model of each kind. */
export const CAPABILITIES: CanvasCapabilities = {
  imageModels: [
    {
      id: 'plain',
      name: 'Plain',
      provider: 'p',
      kind: 'image',
      supportsImageToImage: false,
      aspectRatios: ['1:1'],
      resolutions: ['1K'],
    },
    {
      id: 'rich',
      name: 'Rich',
      provider: 'p',
      kind: 'image',
      aliases: ['rich-one'],
      supportsImageToImage: true,
      supportsMultiImage: true,
      recommended: true,
      aspectRatios: ['16:9', '9:16'],
      resolutions: ['2K', '4K'],
    },
  ],
  videoModels: [
    {
      id: 'film',
      name: 'Film',
      provider: 'p',
      kind: 'video',
      supportsTextToVideo: true,
      supportsImageToVideo: true,
      supportsMultiImage: true,
      supportsReferenceImages: true,
      maxReferenceImages: 3,
      maxTotalReferences: 4,
      supportsReferenceVideos: true,
      maxReferenceVideos: 3,
      supportsReferenceAudios: true,
      maxReferenceAudios: 1,
      aspectRatios: ['16:9'],
      resolutions: ['720p'],
      durations: [5, 10],
    },
    {
      id: 'sketch',
      name: 'Sketch',
      provider: 'p',
      kind: 'video',
      supportsTextToVideo: true,
      supportsImageToVideo: false,
      supportsVideoEdit: false,
      aspectRatios: ['16:9'],
      resolutions: ['720p'],
      durations: [5],
    },
    {
      id: MOTION_CONTROL,
      name: 'Motion',
      provider: 'p',
      kind: 'video',
      supportsImageToVideo: true,
      supportsMultiImage: true,
      aspectRatios: [],
      resolutions: ['720p'],
      durations: [],
    },
  ],
  enabledModelIds: ['plain', 'rich', 'film', 'sketch'],
  validatedProviderIds: ['p'],
  supportedNodeTypes: Object.values(NodeType),
};

/**
 * Replaces only the nodes of the empty document. The node objects are passed on and not copied,
 * and without arguments the canvas has no nodes.
 */
export const documentOf = (...nodes: WorkflowNode[]): CanvasDocument => ({
  ...EMPTY_DOCUMENT,
  nodes,
});

/** The result with the fields of both kinds, so that tests can name any of them. */
export const apply = (
  document: CanvasDocument,
  operations: unknown,
  given: Partial<Parameters<typeof applyCanvasTransaction>[0]> = {},
) =>
  applyCanvasTransaction({
    transaction: { operations },
    callId: 'call',
    document,
    capabilities: CAPABILITIES,
    ...given,
  }) as Partial<Omit<AppliedTransaction, 'ok'> & Omit<FailedTransaction, 'ok'>> & { ok: boolean };
