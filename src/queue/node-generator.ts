export interface GenerationJob {
  runId: string;
  jobId: string;
  askedAt: number;
  /** From an earlier session, which may have sent the request already. */
  isResumed: boolean;
  /** False once it was given up, whatever the node waits for since. */
  isWanted(): boolean;
}

/** Makes one node, whose status tells how far that is. */
export interface NodeGenerator {
  /** A node that is still "loading" afterwards gets its answer later. */
  generate(nodeId: string, job: GenerationJob): Promise<unknown>;
  /** Leaves the node as it was before. The job is named when the node may not know it yet. */
  cancel(nodeId: string, variationIndex?: number, jobId?: string): void;
  /** Gives up what is being made for a node that is deleted. Undo shows what became of it. */
  abandon(nodeId: string, jobId: string): void;
}
