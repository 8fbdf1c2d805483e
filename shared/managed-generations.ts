import { type GenerationStatusResponse, generationStartMs } from './generation-answers.ts';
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
  /**
   * The account that ordered the generation, and the gateway's task id. Null until the gateway has
   * accepted it.
   */
  userId: string | null;
  providerTaskId: string | null;
  providerTaskKind: string | null;
  /** How often the whole waiting time has passed without a result. */
  waits?: number | null;
  result: ManagedResult | null;
  failure: ManagedFailure | null;
  /** The current progress, which is not stored. */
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
 * The state of a node's latest generation, from the node's generations, newest first; undefined
 * when there are none. The parallel variations of one run count as one generation.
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
): GenerationStatusResponse {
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
  prompt: generation.prompt,
  // An image's task id is the address of the picture, which must not be passed on.
  ...(generation.type === 'video' &&
    generation.providerTaskId && {
      providerTaskId: generation.providerTaskId,
      providerTaskKind: generation.providerTaskKind ?? undefined,
    }),
  generationStartedAt: generation.startedAt,
  updatedAt: generation.updatedAt,
});

/** The later of two generations, for a node that used both managed models and others. */
export const newerGenerationStatus = (
  managed: GenerationStatusResponse,
  other: GenerationStatusResponse,
) => (generationStartMs(other) > generationStartMs(managed) ? other : managed);

type KnownStatus = GenerationStatusResponse | null | undefined;

interface StatusSources<Node> {
  /** The status of a node that has used a managed model. */
  managed(node: Node): KnownStatus | Promise<KnownStatus>;
  /** The statuses of the nodes in the backend, in the same order. */
  backend(nodes: Node[]): Promise<KnownStatus[]>;
}

/** The statuses of many nodes, or of their orders. Null when a status is unknown. */
export async function readGenerationStatuses<Node extends { jobId?: string }>(
  nodes: readonly Node[],
  { managed, backend }: StatusSources<Node>,
) {
  const own = await Promise.all(nodes.map(managed));
  // An order is known in one place only, but a node may have used both.
  const asked = nodes.filter((node, index) => !own[index] || !node.jobId);
  const others = new Map<Node, KnownStatus>();
  try {
    const answers = asked.length > 0 ? await backend(asked) : [];
    for (const [index, node] of asked.entries()) others.set(node, answers[index]);
  } catch (error) {
    // If the backend isn't running, the managed statuses are enough.
    if (!own.some(Boolean)) throw error;
  }
  return nodes.map((node, index) => {
    const [mine, other] = [own[index], others.get(node)];
    return mine && other ? newerGenerationStatus(mine, other) : (mine ?? other ?? null);
  });
}
