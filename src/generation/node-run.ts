import type { GenerationResult } from '../../shared/generation-answers.ts';
import type {
  ImageGenerationRequest,
  VideoGenerationRequest,
} from '../../shared/generation-requests.ts';
import type { Payload } from '../../shared/ipc-contracts.ts';
import type { ClipMeasures } from '../../shared/models/source-settings.ts';
import type { GenerationInput, NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import type { NodeUpdate } from '../document/document.ts';
import { getConnectedTexts, hashConnectedTexts } from '../document/inputs/prompt.ts';
import type { NodeIndex } from '../document/node-index.ts';

/** The queue job for which the run was started, if there is one. */
export interface RunContext {
  runId?: string;
  jobId?: string;
  /** The time of the request. Answers from before belong to earlier runs. */
  askedAt?: number;
  /** The nodes as they were when the job was started. What a person changes later is for the next one. */
  nodes?: NodeIndex;
}

/** One generation of a node. */
export interface NodeRun extends Omit<RunContext, 'jobId' | 'nodes'> {
  /** The permanent id of this order, here and at the backend. */
  readonly jobId: string;
  /** The node as it was when the run started. */
  readonly node: WorkflowNode;
  readonly nodes: NodeIndex;
  readonly prompt: string;
  readonly stoppedVariations: ReadonlySet<number>;
  /** False once the run was cancelled or another canvas was opened. Its results are then ignored. */
  isCurrent(): boolean;
  /** The current node. If it was deleted, its last state, because undo can bring it back. */
  latest(): WorkflowNode;
  change(update: NodeUpdate): void;
}

/**
 * The fields that say what goes along with the order. They are set before it is sent, since its result may
 * come after a restart.
 */
export const noteInputs = (
  { node, nodes }: NodeRun,
  generationInputs: readonly GenerationInput[],
): NodePatch => ({
  generationInputs: [...generationInputs],
  generationTextCount: getConnectedTexts(node, nodes).length,
  generationTextHashes: hashConnectedTexts(node, nodes),
});

/** What had gone along with the last result, which the node still shows after a failure. */
export const inputsBefore = ({
  generationInputs,
  generationTextCount,
  generationTextHashes,
}: WorkflowNode) => ({ generationInputs, generationTextCount, generationTextHashes });

/** The requests that generate, trim and save media. */
export interface MediaServices {
  generateImage(request: ImageGenerationRequest): Promise<GenerationResult>;
  generateVideo(request: VideoGenerationRequest): Promise<GenerationResult>;
  /** Returns the address of a clip's last frame, and extracts it first if necessary. */
  extractLastVideoFrame(clip: WorkflowNode): Promise<string>;
  /** The length and the size of a clip. Undefined if the window can't play it. */
  measureSource(videoUrl: string): Promise<ClipMeasures | undefined>;
  freezeFrame(request: {
    videoUrl: string;
    timeSeconds: number;
    nodeId: string;
  }): Promise<{ resultUrl: string; sourceTimeSeconds: number }>;
  trimVideo(cut: Payload<'trim-video'>): Promise<{ url: string }>;
  trimAudio(cut: Payload<'trim-audio'>): Promise<{ url: string }>;
}

/** Generates the nodes of one type. */
export type Maker = (run: NodeRun, workflowId: string, services: MediaServices) => Promise<void>;
