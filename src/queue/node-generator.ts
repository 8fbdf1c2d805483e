import type { NodeIndex } from '../document/node-index.ts';

export interface GenerationJob {
  runId: string;
  jobId: string;
  askedAt: number;
  /** The nodes as they were when the job was started. Whoever goes on typing must not get that ordered. */
  nodes: NodeIndex;
  /** The job comes from an earlier session, which may already have sent the request. */
  isResumed: boolean;
  /** Throws if the node has another prompt than when the job was planned. */
  requireSamePrompt(): void;
  /** False once this job was cancelled, even if the node has been queued again since. */
  isWanted(): boolean;
}

/** Generates single nodes. The status of a node tells how its generation stands. */
export interface NodeGenerator {
  /** Generates a node. If its status is still "loading" afterwards, the result comes later. */
  generateJob(nodeId: string, job: GenerationJob): Promise<unknown>;
  /** Cancels and restores the node's earlier state. A job that has just started passes its own id. */
  handleCancelGeneration(nodeId: string, variationIndex?: number, jobId?: string): void;
  /** Cancels the generation of a deleted node. Undo brings the node back with the outcome. */
  abandon(nodeId: string, jobId: string): void;
}
