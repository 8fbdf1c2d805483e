import type { GenerationJobs } from '../../db/generation-jobs.ts';
import type { GenerationTracker } from '../generationTracker.ts';
import type { BackendSettings, GenerationProvider } from '../providers/provider.ts';
import type { ActiveGenerations } from './active-generations.ts';
import type { GenerationRecovery } from './recovery.ts';

/**
 * The parts of a request that the handlers read. Other modules of the backend can call the handlers
 * with them too.
 */
export interface HandlerRequest {
  body?: unknown;
  params?: Record<string, unknown>;
  query?: Record<string, unknown>;
  settings: BackendSettings;
}

export interface HandlerResponse {
  status(code: number): HandlerResponse;
  json(value: unknown): unknown;
}

export interface HandlerAnswer {
  statusCode: number;
  payload: unknown;
}

export interface GenerationParts {
  jobs: GenerationJobs;
  tracker: GenerationTracker;
  active: ActiveGenerations;
  providers: readonly GenerationProvider[];
  recovery: GenerationRecovery;
}
