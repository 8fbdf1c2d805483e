import type { Fields } from '../fields.ts';
import type { VideoGenerationRequest } from '../generation-requests.ts';
import type { ManagedMediaModel } from '../morlavex-managed-models.ts';
import type { OrderWatch } from '../services/paid-request.ts';
import type { ReceivedMedia } from './options.ts';

/** One of the gateway's two ways to make a clip. */
export interface VideoTasks {
  kind: 'videos' | 'interactions';
  timeoutMessage: string;
  /** Sent once. Answers the task with its first state. */
  create(
    model: ManagedMediaModel,
    request: VideoGenerationRequest,
    watch: OrderWatch,
  ): Promise<{ taskId: string; state: Fields }>;
  readState(taskId: string, model: ManagedMediaModel): Promise<Fields>;
  /** Throws for a task that ended without a clip. */
  isFinished(state: Fields): boolean;
  readClip(taskId: string, state: Fields): Promise<ReceivedMedia>;
}

const wordOf = (value: unknown) => (typeof value === 'string' ? value.trim().toLowerCase() : '');

export const statusOf = ({ status, state }: Fields) => wordOf(status) || wordOf(state);
