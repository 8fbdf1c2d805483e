import type { Failure } from '../../shared/failure.ts';
import { messageOf } from '../../shared/failure.ts';
import { sentenceOf } from '../../shared/failure-text.ts';
import { fieldsOf } from '../../shared/fields.ts';
import {
  type PresentedGenerationError,
  presentGenerationError,
} from '../../shared/generation-error.ts';
import { getNodeModelId } from '../../shared/models/model-settings.ts';
import { parseJson } from '../../shared/parse-json.ts';
import { findImageModel, findVideoModel } from '../../shared/providers.ts';
import type { NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import type { OrderRefusal } from '../document/changes/node-order.ts';

interface FailedRun {
  failedAt?: string;
  instanceId: string;
  workflowId?: string;
  runId?: string;
  jobId?: string;
  /** The names from the backend, for models that aren't in the catalog. */
  provider?: string;
  model?: string;
}

/**
 * Shows an error that happened before anything was sent to a provider. The message is in the
 * details too, because a saved project contains only those.
 */
export const explainFailure = (
  message: string,
  {
    action,
    remedy,
    failedAt = new Date().toISOString(),
  }: Partial<OrderRefusal> & { failedAt?: string } = {},
): NodePatch => ({
  status: 'error',
  errorMessage: message,
  generationErrorDetails: { message, action, failedAt, ...(remedy && { remedy }) },
});

/** Shows the error of a failed generation, with the details for reports. */
export function describeFailure(
  node: WorkflowNode,
  thrown: unknown,
  { provider, model, failedAt, ...run }: FailedRun,
): NodePatch {
  const modelId = getNodeModelId(node) || model;
  const entry = node.type === 'Video' ? findVideoModel(modelId) : findImageModel(modelId);
  const { statusCode, code, details, providerError } = (thrown ?? {}) as Failure;
  const { providerMessage: said } = fieldsOf(details);
  const providerId = entry?.provider ?? provider;
  const reason = innermostMessage(messageOf(thrown)) || 'Generation failed';
  const presented: Partial<PresentedGenerationError> = providerId
    ? presentGenerationError({
        message: reason,
        statusCode,
        code,
        providerId,
        modelId,
        modelName: entry?.name,
        providerError: said ? { message: said } : providerError,
      })
    : // No provider was involved, for example in a trim.
      { message: sentenceOf(reason, 'Generation failed') };
  const { message, action, providerMessage } = presented;
  return {
    status: 'error',
    errorMessage: message,
    generationErrorDetails: {
      message,
      failedAt: failedAt ?? new Date().toISOString(),
      ...run,
      providerId,
      modelId,
      statusCode,
      code: code ?? presented.code,
      action,
      providerMessage,
    },
  };
}

/** The message within an error text. Some providers nest JSON texts in JSON texts. */
function innermostMessage(text: string): string {
  if (!text.startsWith('{')) return text;
  const { error, message } = fieldsOf(parseJson(text));
  const inner = typeof error === 'string' ? error : (fieldsOf(error).message ?? message);
  return typeof inner === 'string' ? innermostMessage(inner) : text;
}
