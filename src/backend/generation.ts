import type { GenerationAnswer, GenerationStatus } from '../../shared/generation-answers.ts';
import { callShell } from './shell.ts';

/** Sends one paid request. A pending answer's result comes with the node's status. */
export const generateImage = (request: Record<string, unknown>): Promise<GenerationAnswer> =>
  callShell('image-generation', request);

export const generateVideo = (request: Record<string, unknown>): Promise<GenerationAnswer> =>
  callShell('video-generation', request);

export const getGenerationStatus = (
  nodeId: string,
  workflowId: string | undefined,
): Promise<GenerationStatus> => callShell('generation-status', { nodeId, workflowId });
