import { withoutUndefined } from '../../../shared/fields.ts';
import type { GenerationReport } from '../generationTracker.ts';
import type { NodeRun } from './node-run.ts';
import type { GenerationParts } from './parts.ts';

/** Starts a job for the run, if its request names a node. */
export function startTracking({ tracker, active }: GenerationParts, run: NodeRun) {
  const { nodeId, identity, settings, sent } = run;
  identity.metadata = {
    process: active.process,
    ...('variations' in sent && { requestedVariations: sent.variations }),
    ...(settings.BYOK_API_KEY_ONLY && { credentialMode: 'api-key' }),
    ...(settings.XAI_OAUTH_ONLY && { credentialMode: 'oauth' }),
  };
  const entry = tracker.startGeneration(nodeId, {
    ...identity,
    label: `Preparing ${identity.provider}`,
    detail: 'Sending request to backend',
  });
  if (!entry) return;
  run.isTracked = true;
  const jobId = entry.generationJobId;
  identity.generationJobId = jobId;
  if (!jobId) return;
  // Registered before the inputs are read, so that the user can already cancel.
  run.signals = active.signalsFor(jobId);
  if (identity.type === 'image') active.activeImageGenerationJobIds.add(jobId);
}

/** Ends the registration of a run whose request was answered. */
export function stopTracking({ active }: GenerationParts, run: NodeRun) {
  const jobId = run.isTracked && run.identity.generationJobId;
  if (!jobId) return;
  active.activeImageGenerationJobIds.delete(jobId);
  active.forget(jobId);
}

/** Reports a new status of the run, and remembers the provider's task and all metadata from it. */
export function setTrackedStatus(
  { tracker }: Pick<GenerationParts, 'tracker'>,
  run: NodeRun,
  event: GenerationReport,
) {
  if (!run.isTracked) return;
  const metadata = { ...run.identity.metadata, ...withoutUndefined(event.metadata ?? {}) };
  run.identity.metadata = metadata;
  const { providerTaskId, providerTaskKind, providerGeneration } = event;
  run.task = {
    providerTaskId: providerTaskId ?? run.task.providerTaskId,
    providerTaskKind: providerTaskKind ?? run.task.providerTaskKind,
    providerGeneration: providerGeneration ?? run.task.providerGeneration,
  };
  tracker.updateGeneration(run.nodeId, { ...run.identity, ...event, metadata });
}
