import { Failure } from '../../shared/failure.ts';
import { lowerCaseOf } from '../../shared/fields.ts';
import type { GenerationJob } from '../db/generation-jobs.ts';
import type { BackendSettings, GenerationProvider } from './providers/provider.ts';
import type { ProviderTaskRecord } from './providers/provider-adapter.ts';

/** The state of a provider's task, with the texts that the node shows. */
export interface RecoveryOutcome extends ProviderTaskRecord {
  provider: string;
  providerId: string;
  label: string;
  detail?: string;
}

/** Asks providers about paid tasks whose requests have ended. It never starts a task. */
export function createProviderTaskRecovery(providers: readonly GenerationProvider[]) {
  const readers = providers.flatMap((provider) =>
    (provider.tasks ?? []).map((reader) => ({ reader, provider })),
  );

  function readerOf(job: GenerationJob) {
    if (!job.providerTaskId) return undefined;
    const task = {
      providerId: providerIdOf(job),
      label: lowerCaseOf(job.provider),
      modelId: lowerCaseOf(job.model),
      kind: lowerCaseOf(job.providerTaskKind),
    };
    return readers.find(({ reader }) => reader.reads(task));
  }

  return {
    canRecoverProviderTask: (job: GenerationJob) => readerOf(job) !== undefined,

    /** Whether recovery can finish the job if its request breaks off. */
    resumesBrokenRequest: (job: GenerationJob) =>
      readerOf(job)?.reader.resumes.includes(job.type === 'image' ? 'image' : 'video') === true,

    /** Asks the provider to stop the job's task. False when the provider can't stop tasks. */
    async cancelProviderTask(job: GenerationJob, settings: BackendSettings) {
      const { reader, provider } = readerOf(job) ?? {};
      if (!reader?.cancel || !provider) return false;
      await reader.cancel(job, await provider.credential(withCredentialMode(settings, job)));
      return true;
    },

    async recoverProviderTask(
      job: GenerationJob,
      settings: BackendSettings,
    ): Promise<RecoveryOutcome> {
      const { reader, provider } = readerOf(job) ?? {};
      if (!reader || !provider) {
        throw new Failure(`${job.provider ?? 'The provider'} does not support restart recovery.`);
      }
      const credential = await provider.credential(withCredentialMode(settings, job));
      const record = await reader.recover(job, credential);
      const label = job.provider ?? reader.providerLabel;
      return {
        ...record,
        provider: label,
        providerId: providerIdOf(job) || provider.id,
        ...textsFor(record, label),
      };
    },
  };
}

export const providerIdOf = ({ providerId, providerGeneration }: GenerationJob) =>
  lowerCaseOf(providerId ?? providerGeneration.providerId);

/** Keeps the kind of credential that the run began with, an API key or a signed-in account. */
function withCredentialMode(settings: BackendSettings, { metadata }: GenerationJob) {
  if (metadata.credentialMode === 'api-key') return { ...settings, BYOK_API_KEY_ONLY: true };
  if (metadata.credentialMode === 'oauth') return { ...settings, XAI_OAUTH_ONLY: true };
  return settings;
}

function textsFor({ status, providerState }: ProviderTaskRecord, provider: string) {
  if (status === 'success') return { label: 'Provider task finished' };
  if (status === 'error') return { label: 'Provider task failed' };
  const state = lowerCaseOf(providerState);
  const detail = `Task status: ${providerState || 'running'}`;
  if (state === 'recovering') return { label: `Reconnecting to ${provider}`, detail };
  if (state === 'queued') return { label: `Queued at ${provider}`, detail };
  return { label: `${provider} is generating`, detail };
}
