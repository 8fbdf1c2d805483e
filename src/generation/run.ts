import type { GenerationResult } from '../../shared/generation-answers.ts';
import type {
  ImageGenerationRequest,
  VideoGenerationRequest,
} from '../../shared/generation-requests.ts';
import type { Payload } from '../../shared/ipc-contracts.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import type { NodeUpdate } from '../document/document.ts';
import type { NodeIndex } from '../document/node-index.ts';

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

/** Where pictures, clips and sounds are made, kept and cut. */
export interface MediaServices {
  generateImage(request: ImageGenerationRequest): Promise<GenerationResult>;
  generateVideo(request: VideoGenerationRequest): Promise<GenerationResult>;
  /** Where the last frame of a clip is kept, taken now if it wasn't before. */
  takeLastFrame(clip: WorkflowNode): Promise<string>;
  freezeFrame(request: {
    videoUrl: string;
    timeSeconds: number;
    nodeId: string;
  }): Promise<{ resultUrl: string; sourceTimeSeconds: number }>;
  trimVideo(cut: Payload<'trim-video'>): Promise<{ url: string }>;
  trimAudio(cut: Payload<'trim-audio'>): Promise<{ url: string }>;
}

/** Generates the nodes of one type. */
export type Maker = (run: Run, workflowId: string, services: MediaServices) => Promise<void>;
