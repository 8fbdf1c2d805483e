import { trackAgentRun } from '../../../shared/product-analytics.ts';
import { getManagedProviderCredential } from '../../services/providers/managed-provider-credentials.ts';
import type { AgentRunRecord } from '../store/run-record.ts';
import { ownerOf } from './run-owner.ts';

/** Reports a run's status to the analytics service, without delaying the run. */
export function reportRun(run: AgentRunRecord, status: 'started' | 'completed' | 'failed') {
  const { userId } = telemetryIdsOf(run);
  void trackAgentRun({ status, model: run.model.modelName, feature: 'new-agent' }, { userId });
}

/** The run, the conversation and the user of an event. */
export const telemetryIdsOf = (run: AgentRunRecord) => ({
  runId: run.runId,
  chatId: run.conversationId,
  userId: ownerOf(run)?.userId ?? heldUserId(),
});

function heldUserId() {
  try {
    return getManagedProviderCredential().userId;
  } catch {
    // There is no credential yet. The run will request one itself.
    return undefined;
  }
}
