import { observeAgentGeneration } from '../../../shared/product-analytics.ts';

type Call = Omit<Parameters<typeof observeAgentGeneration>[0], 'output' | 'isError' | 'error'>;

/** Asks a model, and tells the analytics service how it went and how long it took. */
export async function reportedAnswer(call: Call, ask: () => Promise<string>) {
  const startedAt = Date.now();
  const report = (outcome: { output: string } | { isError: true; error: unknown }) =>
    void observeAgentGeneration({ ...call, ...outcome, latencyMs: Date.now() - startedAt });
  try {
    const output = await ask();
    report({ output });
    return output;
  } catch (error) {
    report({ isError: true, error });
    throw error;
  }
}
