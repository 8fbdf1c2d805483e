import { clampIndex } from '../../shared/clamp.ts';
import type {
  ImageGenerationRequest,
  VideoGenerationRequest,
} from '../../shared/contracts/generation.ts';
import { Failure, messageOf } from '../../shared/failure.ts';
import type { GenerationAnswer } from '../../shared/generation-answers.ts';
import type { Payload } from '../../shared/ipc-contracts.ts';
import { variationJobId } from '../../shared/variation-jobs.ts';
import type {
  ImageVariation,
  NodePatch,
  NodeType,
  WorkflowNode,
} from '../../shared/workflow-node.ts';
import { mendNodes } from '../document/changes/mend-nodes.ts';
import { type NodeUpdate, patchOf } from '../document/document.ts';
import { assemblePrompt } from '../document/inputs/prompt.ts';
import { trimKindOf } from '../document/inputs/trim-source.ts';
import { indexNodes, type NodeIndex } from '../document/node-index.ts';
import { resultUrlsOf } from '../document/results/image-results.ts';
import { restingStatus, stateWithoutRun } from '../document/results/state-without-run.ts';
import { showsVideoFrame } from '../document/results/video-moment.ts';
import type { Canvas } from '../document/store.ts';
import { rememberNodeModelSettings } from '../models/model-settings.ts';
import { takeVideoFrame } from './freeze-frame.ts';
import { generateImages } from './generate-images.ts';
import { generateVideo } from './generate-video.ts';
import type { ChangeNode } from './node-changes.ts';
import { describeFailure, explainFailure } from './node-failure.ts';
import { isAnswerLost, isCancelled } from './requests.ts';
import { trimMedia } from './trim-media.ts';

/** Who asked for the run, when it was not the node itself. */
export interface RunContext {
  runId?: string;
  jobId?: string;
  /** Since when an answer for the node may be meant for this run. */
  askedAt?: number;
}

/** One run of one node, as the maker for its type sees it. */
export interface Run extends Omit<RunContext, 'jobId'> {
  /** Names this order for good, here and at the backend. */
  readonly jobId: string;
  /** The node as it was when the run started. */
  readonly node: WorkflowNode;
  readonly nodes: NodeIndex;
  readonly prompt: string;
  readonly stoppedVariations: ReadonlySet<number>;
  /** False once it was cancelled or another canvas was opened: nothing it brings is written. */
  isCurrent(): boolean;
  /** The node now, also while it is deleted and only undo could bring it back. */
  latest(): WorkflowNode;
  change(update: NodeUpdate): void;
}

export interface RunnerDependencies {
  canvas: Canvas;
  changeNode: ChangeNode;
  /** The models that may be used now. */
  activeModelIds(): ReadonlySet<string>;
  ensureWorkflowSaved(): Promise<string | undefined>;
  generateImage(request: ImageGenerationRequest): Promise<GenerationAnswer>;
  generateVideo(request: VideoGenerationRequest): Promise<GenerationAnswer>;
  cancelGeneration(order: { nodeId: string; workflowId: string; jobId: string }): Promise<unknown>;
  /** Where the last frame of a clip is kept, taken now if it wasn't before. */
  takeLastFrame(clip: WorkflowNode): Promise<string>;
  freezeFrame(request: {
    videoUrl: string;
    timeSeconds: number;
    nodeId: string;
  }): Promise<{ resultUrl: string; sourceTimeSeconds: number }>;
  trimVideo(cut: Payload<'trim-video'>): Promise<{ url: string }>;
  trimAudio(cut: Payload<'trim-audio'>): Promise<{ url: string }>;
  onResults(nodeId: string): void;
}

export type Maker = (
  run: Run,
  workflowId: string,
  dependencies: Pick<
    RunnerDependencies,
    'generateImage' | 'generateVideo' | 'takeLastFrame' | 'freezeFrame' | 'trimVideo' | 'trimAudio'
  >,
) => Promise<void>;

/** How each type of node is generated. */
const makers: Partial<Record<NodeType, Maker>> = {
  Image: generateImages,
  Style: generateImages,
  Video: generateVideo,
  'Video Trim': trimMedia,
  'Audio Trim': trimMedia,
};

const findMaker = (node: WorkflowNode) =>
  showsVideoFrame(node) ? takeVideoFrame : makers[node.type];

/** A frame or a cut is only taken, and a draft or two pictures say enough by themselves. */
const needsNoWords = (node: WorkflowNode) =>
  showsVideoFrame(node) ||
  trimKindOf(node) !== undefined ||
  (node.type === 'Video' &&
    (node.videoMode === 'draft-enhance' ||
      (node.videoModel?.startsWith('kling-') && node.parentIds.length >= 2)));

/** Whether there is anything to generate the node from. */
export const saysEnough = (node: WorkflowNode, nodes: NodeIndex) =>
  assemblePrompt(node, nodes) !== '' || needsNoWords(node);

export const NO_WORDS = 'Cannot generate: missing prompt or valid prompt-providing parent inputs.';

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
  'resultGenerations',
  'errorMessage',
  'generationErrorDetails',
] as const;

export type GenerationRunner = ReturnType<typeof createGenerationRunner>;

/** Runs the generations of this window, one at a time for each node. */
export function createGenerationRunner(dependencies: RunnerDependencies) {
  const { canvas, changeNode, ensureWorkflowSaved, onResults } = dependencies;
  const active = new Map<string, ActiveRun>();

  function begin(node: WorkflowNode, nodes: NodeIndex, prompt: string, context: RunContext) {
    const { openings } = canvas.getState();
    const stoppedVariations = new Set<number>();
    let seen = node;
    const run: Run = {
      ...context,
      node,
      nodes,
      prompt,
      jobId: context.jobId ?? `${Date.now()}-${Math.random().toString(36).slice(2)}`,
      stoppedVariations,
      isCurrent: () => !own.isCancelled && canvas.getState().openings === openings,
      latest() {
        seen = canvas.getNode(node.id) ?? seen;
        return seen;
      },
      change(update) {
        if (!run.isCurrent()) return;
        seen = { ...run.latest(), ...patchOf(update, run.latest()) };
        changeNode(node.id, update);
      },
    };
    const own: ActiveRun = { run, stoppedVariations, isCancelled: false };
    active.set(node.id, own);
    return own;
  }

  const isActive = (nodeId: string) => active.get(nodeId)?.run.isCurrent() === true;

  async function start(nodeId: string, context: RunContext = {}) {
    mendNodes(canvas, [nodeId], dependencies.activeModelIds());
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
      changeNode(nodeId, explainFailure(NO_WORDS));
      return;
    }

    const own = begin(node, nodes, assemblePrompt(node, nodes), context);
    const { run } = own;
    let workflowId: string | undefined;
    rememberNodeModelSettings(node);
    logStep('start', nodeId);
    run.change({
      status: 'loading',
      generationJobId: run.jobId,
      generationStartTime: context.askedAt ?? Date.now(),
      generationCancelable: true,
      errorMessage: undefined,
      generationErrorDetails: undefined,
      generationRecoveryLabel: undefined,
    });
    try {
      workflowId = await ensureWorkflowSaved();
      // Nothing is paid for a canvas that is no longer open.
      if (!run.isCurrent()) return;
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
    if (isCancelled(error)) return run.change(stateAfterCancel(run.node));
    console.error('[Generation] Failed:', messageOf(error));
    // The node goes on asking for it by its id.
    if (isAnswerLost(error)) return;
    if (/already running for this node/i.test(messageOf(error))) {
      // The one that is waited for started before this one, under an id of its own.
      run.change({
        status: 'loading',
        generationJobId: undefined,
        generationStartTime: undefined,
        errorMessage:
          'Generation is already running for this node. Waiting for the existing run to finish.',
      });
      return;
    }
    const { jobId, runId } = run;
    run.change({
      generationCancelable: undefined,
      ...describeFailure(run.node, error, { instanceId: jobId, workflowId, runId, jobId }),
    });
  }

  /** With the id of the order, when the node may not know it yet. */
  function cancel(nodeId: string, variation?: number, jobId?: string) {
    const own = active.get(nodeId);
    const node = canvas.getNode(nodeId);
    if (!node) return;
    if (variation !== undefined && node.imageVariations?.[variation]?.status === 'generating') {
      cancelVariation(node, variation, own);
      return;
    }
    if (own) end(own);
    giveUp(nodeId, jobId ?? node.generationJobId);
    changeNode(nodeId, stateAfterCancel(own?.run.node));
    if (own && !hasSameResults(node, own.run.node)) onResults(nodeId);
  }

  /**
   * The node is deleted, but undo may bring it back: what becomes of an order that has gone out is
   * written all the same.
   */
  function abandon(nodeId: string, jobId: string) {
    const own = active.get(nodeId);
    if (own?.run.latest().generationCancelable) {
      end(own);
      changeNode(nodeId, stateAfterCancel(own.run.node));
    }
    giveUp(nodeId, jobId);
  }

  /** Whatever it still brings is not written, and the node may be made anew. */
  function end(own: ActiveRun) {
    own.isCancelled = true;
    active.delete(own.run.node.id);
  }

  /** What can't be stopped any more is paid for, and comes into the media history. */
  function giveUp(nodeId: string, jobId: string | undefined) {
    const { workflowId } = canvas.getState();
    if (!jobId || !workflowId) return;
    dependencies.cancelGeneration({ nodeId, workflowId, jobId }).catch((error) => {
      console.warn('[Generation] The order could not be cancelled:', messageOf(error));
    });
  }

  function cancelVariation(node: WorkflowNode, variation: number, own?: ActiveRun) {
    own?.stoppedVariations.add(variation);
    const stopped: ImageVariation = { status: 'failed', cancelled: true };
    const slots = node.imageVariations?.with(variation, stopped) ?? [];
    const isGenerating = slots.some(({ status }) => status === 'generating');
    if (own && !isGenerating) end(own);
    giveUp(node.id, node.generationJobId && variationJobId(node.generationJobId, variation + 1));
    changeNode(node.id, (state) => ({
      status: isGenerating ? 'loading' : restingStatus(state),
      generationCancelable: isGenerating ? node.generationCancelable : undefined,
      ...(state.imageVariations && {
        imageVariations: slots,
        carouselIndex: clampIndex(state.carouselIndex, slots.length),
      }),
    }));
    if (!isGenerating && slots.some(({ url }) => url)) onResults(node.id);
  }

  return {
    start,
    cancel,
    abandon,
    /** Whether a run of this window will tell how the node's generation ends. */
    isActive,
  };
}

const logStep = (label: string, nodeId: string) =>
  console.debug('[Generation Debug]', JSON.stringify({ label, nodeId }));

const hasSameResults = (a: WorkflowNode, b: WorkflowNode) =>
  resultUrlsOf(a).join() === resultUrlsOf(b).join();

/** Pictures that came during the run are paid for, and stay. */
const stateAfterCancel =
  (before?: WorkflowNode) =>
  (node: WorkflowNode): NodePatch =>
    before && hasSameResults(node, before) ? stateBefore(before) : stateWithoutRun(node);

function stateBefore(node: WorkflowNode): NodePatch {
  const isFinal = node.status === 'success' || node.status === 'error';
  return {
    ...Object.fromEntries(BEFORE_RUN.map((field) => [field, node[field]])),
    status: isFinal ? node.status : restingStatus(node),
    generationCancelable: undefined,
    generationJobId: undefined,
  };
}
