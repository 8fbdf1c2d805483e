import { MORLAVEX_PROVIDER_ID } from '../morlavex-managed-models.ts';
import { classifyGenerationError, trackGeneration } from '../product-analytics.ts';
import type { CredentialSource } from './options.ts';

interface Generation {
  kind: 'image' | 'video';
  model: string;
  mode?: string;
  /** The provider, if the model isn't a managed media model. */
  provider?: string;
  feature?: string;
}

/** Runs the work and reports its outcome to the analytics service, without delaying it. */
export async function reportGeneration<Result>(
  generation: Generation,
  { getCredential }: Pick<CredentialSource, 'getCredential'>,
  work: () => Promise<Result>,
) {
  const start = performance.now();
  const report = (status: 'started' | 'succeeded' | 'failed', outcome: object = {}) =>
    trackGeneration(
      { provider: MORLAVEX_PROVIDER_ID, ...generation, status, managed: true, ...outcome },
      { surface: 'desktop', userId: userOf(getCredential) },
    );

  report('started');
  try {
    const result = await work();
    report('succeeded', { latency_ms: Math.round(performance.now() - start) });
    return result;
  } catch (error) {
    report('failed', classifyGenerationError(error as object));
    throw error;
  }
}

function userOf(getCredential: CredentialSource['getCredential']) {
  try {
    return getCredential().userId;
  } catch {
    // The work itself handles the missing key.
    return undefined;
  }
}
