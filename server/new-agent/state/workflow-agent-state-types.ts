import type { TakeVerdict } from '../../../shared/agent/run.ts';

/** The assistant's knowledge of a canvas, from all its runs. */
export interface WorkflowAgentState {
  version: 1;
  workflowId: string;
  activeGoal: string;
  lastConcreteRequest: string;
  loadedSkillIds: string[];
  turnSkillIds: string[];
  stateMachine: { revision: number; phase: string; transitions: Transition[] };
  queueLedger: QueueLedger;
  videoProjects: Record<string, VideoProjectCapsule>;
  takeReviews: TakeReview[];
  streamRecovery: { hydratedRunIds: string[]; lastReplayEventIds: Record<string, string> };
  evidence: AgentEvidence;
  updatedAt?: string;
}

export interface Transition {
  revision: number;
  phase: string;
  reason: string;
  details: Record<string, unknown>;
  createdAt: string;
}

/** The queued generations with their origin and their results. */
export interface QueueLedger {
  runs: LedgerRun[];
  jobs: LedgerJob[];
  events: Record<string, unknown>[];
  /** The end of the latest run that was removed from the list. */
  forgottenUntil?: string;
}

/** A changed ledger, with the entry for the canvas's history. */
export interface LedgerChange {
  queueLedger: QueueLedger;
  phase: string;
  reason: string;
  details: Record<string, unknown>;
}

export interface LedgerRun {
  runId: string;
  status: string;
  nodeIds: string[];
  skippedNodeIds?: string[];
  origin?: string;
  [field: string]: unknown;
}

export interface LedgerJob {
  jobId: string;
  runId: string;
  nodeId: string;
  status: string;
  queueRuntimeStatus?: string;
  expectedGenerationCount?: number;
  held?: boolean;
  model?: string;
  resultUrl?: string;
  resultUrls?: string[];
  errorMessage?: string;
  [field: string]: unknown;
}

/** The notes that keep the clips of one film consistent. */
export interface VideoProjectCapsule {
  projectId: string;
  stateRevision: number;
  updatedAt: string;
  currentClipId?: string;
  currentActualState?: string;
  [field: string]: unknown;
}

export interface TakeReview {
  reviewId: string;
  nodeId: string;
  modelId?: string;
  resultUrl?: string;
  prompt?: string;
  verdict: TakeVerdict;
  reason: string;
  source: string;
  modelAnalysis?: string;
  reviewModel?: string;
  visualReview?: Record<string, unknown>;
  suggestedAction?: string;
  sourceRunId?: string;
  sourceToolCallId?: string;
  createdAt: string;
}

export interface AgentEvidence {
  /** The ids of created nodes, by the names (`clientRef`) that the assistant gave them. */
  createdNodeIds: Record<string, string>;
  latestCreatedNodeIds: string[];
  queuedNodeIds: string[];
  graphEdges: { sourceId: string; targetId: string }[];
  failedTools: FailedTool[];
  latestToolSummaries: ToolSummary[];
}

export interface FailedTool {
  toolCallId: string;
  toolName: string;
  error: string;
  createdAt: string;
}

export interface ToolSummary {
  toolCallId: string;
  toolName: string;
  ok: boolean;
  summary?: string;
  error?: string;
  createdAt: string;
}
