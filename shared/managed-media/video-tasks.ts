import type { Fields } from '../fields.ts';
import type { VideoGenerationRequest } from '../generation-requests.ts';
import type { ManagedMediaModel } from '../morlavex-managed-models.ts';
import type { OrderWatch } from '../services/paid-request.ts';
import type { ReceivedMedia } from './options.ts';

/** The requests for one of the gateway's two kinds of video tasks. */
export interface VideoTasks {
  kind: 'videos' | 'interactions';
  timeoutMessage: string;
  /** Sends the paid order, once. Returns the task with its first state. */
  create(
    model: ManagedMediaModel,
    request: VideoGenerationRequest,
    watch: OrderWatch,
  ): Promise<{ taskId: string; state: Fields }>;
  readState(taskId: string, model: ManagedMediaModel): Promise<Fields>;
  /** Whether the clip is ready. Throws if the task ended without one. */
  isFinished(state: Fields): boolean;
  fetchVideoContent(taskId: string, state: Fields): Promise<ReceivedMedia>;
}

const wordOf = (value: unknown) => (typeof value === 'string' ? value.trim().toLowerCase() : '');

export const statusOf = ({ status, state }: Fields) => wordOf(status) || wordOf(state);
