import { observeAgentGeneration } from '../../../shared/product-analytics.ts';

type Call = Omit<Parameters<typeof observeAgentGeneration>[0], 'output' | 'isError' | 'error'>;

/** Runs a call to a model, and reports its result and duration to the analytics service. */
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
