import { Failure, messageOf } from '../../shared/failure.ts';
import type { GenerationAnswer } from '../../shared/generation-answers.ts';
import type {
  ImageVariation,
  NodePatch,
  NodeType,
  WorkflowNode,
} from '../../shared/workflow-node.ts';
import { clampIndex } from '../canvas/model/clamp.ts';
import { indexNodes, type NodeIndex } from '../canvas/model/node-index.ts';
import type { Canvas } from '../canvas/store.ts';
import { showsVideoFrame, takeVideoFrame } from './freeze-frame.ts';
import { generateImages } from './generate-images.ts';
import { generateVideo } from './generate-video.ts';
import { hasResult } from './image-results.ts';
import { rememberNodeModelSettings } from './model-settings.ts';
import type { ChangeNode } from './node-changes.ts';
import { describeFailure } from './node-failure.ts';
import { assemblePrompt } from './prompt.ts';
import { stateWithoutRun } from './state-without-run.ts';

/** Who asked for the run, when it was not the node itself. */
export interface RunContext {
  runId?: string;
  jobId?: string;
  /** Since when an answer for the node may be meant for this run. */
  askedAt?: number;
}

/** One run of one node, as the maker for its type sees it. */
export interface Run extends RunContext {
  /** The node as it was when the run started. */
  readonly node: WorkflowNode;
  readonly nodes: NodeIndex;
  readonly prompt: string;
  readonly token: string;
  readonly stoppedVariations: ReadonlySet<number>;
  /** False once it was cancelled or another canvas was opened: nothing it brings is written. */
  isCurrent(): boolean;
  /** The node now, also while it is deleted and only undo could bring it back. */
  latest(): WorkflowNode;
  change(patch: NodePatch): void;
}

export interface RunnerDependencies {
  canvas: Canvas;
  changeNode: ChangeNode;
  ensureWorkflowSaved(): Promise<string | undefined>;
  generateImage(request: Record<string, unknown>): Promise<GenerationAnswer>;
  generateVideo(request: Record<string, unknown>): Promise<GenerationAnswer>;
  /** Where the last frame of a clip is kept, taken now if it wasn't before. */
  takeLastFrame(clip: WorkflowNode): Promise<string>;
  freezeFrame(request: {
    videoUrl: string;
    timeSeconds: number;
    nodeId: string;
  }): Promise<{ resultUrl: string }>;
  onResults(nodeId: string): void;
}

export type Maker = (
  run: Run,
  workflowId: string,
  dependencies: Pick<
    RunnerDependencies,
    'generateImage' | 'generateVideo' | 'takeLastFrame' | 'freezeFrame'
  >,
) => Promise<void>;

/** How each type of node is generated. */
const makers: Partial<Record<NodeType, Maker>> = {
  Image: generateImages,
  Video: generateVideo,
};

const findMaker = (node: WorkflowNode) =>
  showsVideoFrame(node) ? takeVideoFrame : makers[node.type];

/** A frame is only taken, and a draft or two pictures say enough by themselves. */
const needsNoWords = (node: WorkflowNode) =>
  showsVideoFrame(node) ||
  (node.type === 'Video' &&
    (node.videoMode === 'draft-enhance' ||
      (node.videoModel?.startsWith('kling-') && node.parentIds.length >= 2)));

/** Whether there is anything to generate the node from. */
export const saysEnough = (node: WorkflowNode, nodes: NodeIndex) =>
  assemblePrompt(node, nodes) !== '' || needsNoWords(node);

interface ActiveRun {
  run: Run;
  stoppedVariations: Set<number>;
  isCancelled: boolean;
}

const BEFORE_RUN = [
  'resultUrl',
  'resultUrls',
  'carouselIndex',
  'resultAspectRatio',
  'resultAspectRatios',
  'carouselSettings',
  'imageVariations',
  'providerGeneration',
  'errorMessage',
  'generationErrorDetails',
] as const;

export type GenerationRunner = ReturnType<typeof createGenerationRunner>;

/** Runs the generations of this window, one at a time for each node. */
export function createGenerationRunner(dependencies: RunnerDependencies) {
  const { canvas, changeNode, ensureWorkflowSaved, onResults } = dependencies;
  const active = new Map<string, ActiveRun>();

  function begin(node: WorkflowNode, nodes: NodeIndex, prompt: string, context: RunContext) {
    const { generation } = canvas.getState();
    const stoppedVariations = new Set<number>();
    let seen = node;
    const run: Run = {
      ...context,
      node,
      nodes,
      prompt,
      token: `${Date.now()}-${Math.random().toString(36).slice(2)}`,
      stoppedVariations,
      isCurrent: () => !own.isCancelled && canvas.getState().generation === generation,
      latest() {
        seen = canvas.getNode(node.id) ?? seen;
        return seen;
      },
      change(patch) {
        if (!run.isCurrent()) return;
        seen = { ...run.latest(), ...patch };
        changeNode(node.id, patch);
      },
    };
    const own: ActiveRun = { run, stoppedVariations, isCancelled: false };
    active.set(node.id, own);
    return own;
  }

  const isActive = (nodeId: string) => active.get(nodeId)?.run.isCurrent() === true;

  async function start(nodeId: string, context: RunContext = {}) {
    const nodes = indexNodes(canvas.getState().nodes);
    const node = nodes.get(nodeId);
    const make = node && findMaker(node);
    if (!node || !make) return logStep('node-missing', nodeId);
    // One that is loading without a run of this window is still being made for an earlier one.
    if (isActive(nodeId) || node.status === 'loading') {
      return logStep('duplicate-start-blocked', nodeId);
    }
    if (!saysEnough(node, nodes)) {
      logStep('missing-prompt', nodeId);
      changeNode(nodeId, {
        status: 'error',
        errorMessage: 'Cannot generate: missing prompt or valid prompt-providing parent inputs.',
        generationErrorDetails: undefined,
      });
      return;
    }

    const own = begin(node, nodes, assemblePrompt(node, nodes), context);
    const { run } = own;
    let workflowId: string | undefined;
    rememberNodeModelSettings(node);
    logStep('start', nodeId);
    run.change({
      status: 'loading',
      generationStartTime: context.askedAt ?? Date.now(),
      generationCancelable: true,
      errorMessage: undefined,
      generationErrorDetails: undefined,
      generationRecoveryLabel: undefined,
    });
    try {
      workflowId = await ensureWorkflowSaved();
      // Nothing is paid for a node that is gone, nor for a canvas that is no longer open.
      if (!run.isCurrent() || !canvas.getNode(nodeId)) return;
      if (!workflowId) throw new Failure('Save the workflow before starting generation.');
      await make(run, workflowId, dependencies);
      if (run.isCurrent() && run.latest().status === 'success') onResults(nodeId);
    } catch (error) {
      fail(run, error, workflowId);
    } finally {
      if (active.get(nodeId) === own) active.delete(nodeId);
    }
  }

  function fail(run: Run, error: unknown, workflowId?: string) {
    if (!run.isCurrent()) return logStep('stale-failure-ignored', run.node.id);
    console.error('[Generation] Failed:', messageOf(error));
    if (/already running for this node/i.test(messageOf(error))) {
      // The one that is waited for started before this one.
      run.change({
        status: 'loading',
        generationStartTime: undefined,
        errorMessage:
          'Generation is already running for this node. Waiting for the existing run to finish.',
      });
      return;
    }
    const { jobId, runId, token } = run;
    run.change({
      generationCancelable: undefined,
      ...describeFailure(run.node, error, { instanceId: jobId ?? token, workflowId, runId, jobId }),
    });
  }

  function cancel(nodeId: string, variation?: number) {
    const own = active.get(nodeId);
    const node = canvas.getNode(nodeId);
    if (!node) return;
    if (variation !== undefined && node.imageVariations?.[variation]?.status === 'generating') {
      cancelVariation(node, variation, own);
      return;
    }
    if (own) {
      own.isCancelled = true;
      active.delete(nodeId);
    }
    changeNode(nodeId, own ? stateBefore(own.run.node) : stateWithoutRun(node));
  }

  function cancelVariation(node: WorkflowNode, variation: number, own?: ActiveRun) {
    own?.stoppedVariations.add(variation);
    const slots = (node.imageVariations ?? []).map(
      (slot, index): ImageVariation =>
        index === variation ? { status: 'failed', cancelled: true } : slot,
    );
    const isGenerating = slots.some(({ status }) => status === 'generating');
    const urls = slots.flatMap(({ url }) => url ?? []);
    if (!isGenerating && urls.length === 0 && own) {
      own.isCancelled = true;
      active.delete(node.id);
    }
    changeNode(node.id, {
      status: isGenerating ? 'loading' : urls.length > 0 ? 'success' : 'idle',
      generationCancelable: isGenerating ? node.generationCancelable : undefined,
      imageVariations: slots,
      carouselIndex: clampIndex(node.carouselIndex, slots.length),
    });
  }

  return {
    start,
    cancel,
    /** Whether a run of this window will tell how the node's generation ends. */
    isActive,
  };
}

const logStep = (label: string, nodeId: string) =>
  console.debug('[Generation Debug]', JSON.stringify({ label, nodeId }));

function stateBefore(node: WorkflowNode): NodePatch {
  const isFinal = node.status === 'success' || node.status === 'error';
  return {
    ...Object.fromEntries(BEFORE_RUN.map((field) => [field, node[field]])),
    status: isFinal ? node.status : hasResult(node) ? 'success' : 'idle',
    generationCancelable: undefined,
  };
}
