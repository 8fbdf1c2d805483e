import type { Fields } from '../../../shared/fields.ts';
import type { ManagedMediaModel } from '../../../shared/morlavex-managed-models.ts';
import type { ManagedMediaRequest } from './request.ts';

/** One of the gateway's two ways to make a clip. */
export interface VideoTasks {
  kind: 'videos' | 'interactions';
  timeoutMessage: string;
  /** Sent once. Answers the task with its first state. */
  create(
    model: ManagedMediaModel,
    request: ManagedMediaRequest,
  ): Promise<{ taskId: string; state: Fields }>;
  readState(taskId: string, model: ManagedMediaModel): Promise<Fields>;
  /** Throws for a task that ended without a clip. */
  isFinished(state: Fields): boolean;
  /** The finished clip as a data URL. */
  readClip(taskId: string, state: Fields): Promise<string>;
}

const wordOf = (value: unknown) => (typeof value === 'string' ? value.trim().toLowerCase() : '');

export const statusOf = ({ status, state }: Fields) => wordOf(status) || wordOf(state);
