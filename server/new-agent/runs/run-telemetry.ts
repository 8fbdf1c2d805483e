import { trackAgentRun } from '../../../shared/product-analytics.ts';
import { getManagedProviderCredential } from '../../services/providers/managed-provider-credentials.ts';
import type { AgentRunRecord } from '../store/run-record.ts';
import { ownerOf } from './run-owner.ts';

/** Tells the analytics service how a run does. Nobody waits for that. */
export function reportRun(run: AgentRunRecord, status: 'started' | 'completed' | 'failed') {
  const { userId } = telemetryIdsOf(run);
  void trackAgentRun({ status, model: run.model.modelName, feature: 'new-agent' }, { userId });
}

/** Which run of whom something belongs to. */
export const telemetryIdsOf = (run: AgentRunRecord) => ({
  runId: run.runId,
  chatId: run.conversationId,
  userId: ownerOf(run)?.userId ?? heldUserId(),
});

function heldUserId() {
  try {
    return getManagedProviderCredential().userId;
  } catch {
    // The run will ask for a credential itself.
    return undefined;
  }
}
