import { type GenerationStatus, startOf } from './generation-answers.ts';
import { MORLAVEX_PROVIDER_ID } from './morlavex-managed-models.ts';
import { variationNumber } from './variation-jobs.ts';
import type { ProviderGeneration } from './workflow-node.ts';

export interface ManagedGeneration {
  jobId: string;
  runId: string;
  workflowId: string;
  nodeId: string;
  type: 'image' | 'video';
  model: string;
  prompt: string;
  startedAt: string;
  updatedAt: string;
  status: 'running' | 'succeeded' | 'failed';
  /** The account whose task it is, and the task itself, from the moment the gateway has it. */
  userId: string | null;
  providerTaskId: string | null;
  providerTaskKind: string | null;
  result: ManagedResult | null;
  failure: ManagedFailure | null;
  /** How it goes just now; kept nowhere. */
  report?: { phase?: string; label?: string; detail?: string };
}

export interface ManagedResult {
  resultUrl: string;
  resultUrls?: string[];
  providerGeneration: ProviderGeneration;
}

export interface ManagedFailure {
  message: string;
  code?: string;
  statusCode?: number;
  retryAfterMs?: number;
}

export type NewGeneration = Pick<
  ManagedGeneration,
  'jobId' | 'runId' | 'workflowId' | 'nodeId' | 'type' | 'model' | 'prompt'
>;

const variationOf = ({ jobId }: ManagedGeneration) => variationNumber(jobId) ?? 0;

/**
 * How a node's latest generation stands; nothing when it has none. The parallel variations of one
 * run count as one generation. `generations` holds those of the node, newest first.
 */
export function managedGenerationStatus(generations: readonly ManagedGeneration[]) {
  const [latest] = generations;
  if (!latest) return undefined;
  if (!latest.runId || !variationOf(latest)) return describeGenerations([latest]);
  const run = generations
    .filter((one) => one.runId === latest.runId && variationOf(one))
    .sort((a, b) => variationOf(a) - variationOf(b));
  return describeGenerations(run as [ManagedGeneration, ...ManagedGeneration[]]);
}

export function describeGenerations(
  run: [ManagedGeneration, ...ManagedGeneration[]],
): GenerationStatus {
  const running = run.find(({ status }) => status === 'running');
  if (running) {
    const words = { phase: 'generating', label: 'Generating', ...running.report };
    return { status: 'pending', ...common(running), ...words };
  }
  const finished = run.filter(({ result }) => result);
  const [first] = finished;
  const [failed] = run.filter(({ result }) => !result);
  if (first?.result) {
    return {
      missingResults: failed?.failure?.message,
      status: 'success',
      ...common(first),
      ...first.result,
      resultUrls: finished.flatMap(({ result }) => result?.resultUrls ?? result?.resultUrl ?? []),
      createdAt: first.updatedAt,
    };
  }
  return {
    status: 'error',
    ...common(run[0]),
    errorMessage: run[0].failure?.message ?? 'Generation failed',
  };
}

const common = (generation: ManagedGeneration) => ({
  type: generation.type,
  provider: MORLAVEX_PROVIDER_ID,
  model: generation.model,
  // The task of a picture is where it lies, which is nobody else's business.
  ...(generation.type === 'video' &&
    generation.providerTaskId && {
      providerTaskId: generation.providerTaskId,
      providerTaskKind: generation.providerTaskKind ?? undefined,
    }),
  generationStartedAt: generation.startedAt,
  updatedAt: generation.updatedAt,
});

/** A node may have used managed models and others in turn: the later generation counts. */
export const laterStatus = (managed: GenerationStatus, other: GenerationStatus) =>
  startOf(other) > startOf(managed) ? other : managed;
