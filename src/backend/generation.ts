import { Failure } from '../../shared/failure.ts';
import type {
  GenerationResult,
  GenerationStatusResponse,
} from '../../shared/generation-answers.ts';
import type {
  ImageGenerationRequest,
  VideoGenerationRequest,
} from '../../shared/generation-requests.ts';
import type { Payload } from '../../shared/ipc-contracts.ts';
import { logIpcCall } from './call-log/index.ts';
import { callShell } from './shell.ts';

/** Sends a paid order. If the answer is "pending", the result comes later with the node's status. */
export const generateImage = (request: ImageGenerationRequest): Promise<GenerationResult> =>
  logged('Image Generation', 'image-generation', request);

export const generateVideo = (request: VideoGenerationRequest): Promise<GenerationResult> =>
  logged('Video Generation', 'video-generation', request);

const logged = <Name extends 'image-generation' | 'video-generation'>(
  operation: 'Image Generation' | 'Video Generation',
  name: Name,
  request: Payload<Name>,
) => logIpcCall(operation, name, request, () => callShell(name, request));

interface StatusQuestion {
  node: Payload<'generation-status'>;
  answer(status: GenerationStatusResponse): void;
  fail(error: unknown): void;
}

let questions: StatusQuestion[] = [];

/**
 * The status of an order, or of the node's latest one. Questions at the same moment are sent as one
 * request, because a project that opens asks for each of its nodes.
 */
export const getGenerationStatus = (
  nodeId: string,
  workflowId: string | undefined,
  jobId?: string,
) =>
  new Promise<GenerationStatusResponse>((answer, fail) => {
    if (questions.length === 0) queueMicrotask(askForStatuses);
    questions.push({ node: { nodeId, workflowId, jobId }, answer, fail });
  });

async function askForStatuses() {
  const asked = questions;
  questions = [];
  try {
    const nodes = asked.map(({ node }) => node);
    const statuses = await callShell('generation-statuses', { nodes });
    for (const [i, { answer, fail }] of asked.entries()) {
      const status = statuses[i];
      if (status) answer(status);
      else fail(new Failure('The status of the generation could not be read.'));
    }
  } catch (error) {
    for (const { fail } of asked) fail(error);
  }
}

/** Cancels an order, at the provider too if it supports that. */
export const cancelGeneration = (order: Payload<'cancel-generation'>) =>
  callShell('cancel-generation', order);

/** Cancels an order if nothing of it is at its service. Any other goes on. */
export const withdrawGeneration = (order: Payload<'withdraw-generation'>) =>
  callShell('withdraw-generation', order);
