/*
 * Turns a failed node into text in two forms: a few lines for the person and an indented JSON
 * report for developers. Both draw on the node's error message and its error details. The report
 * adds model settings and facts about the inputs, with the prompt and its chips reduced to a
 * length and a count.
 */
import { textOf } from '../../../shared/fields.ts';
import { pickModelSettings } from '../../../shared/generation-settings.ts';
import { findCatalogModel, getNodeModelId } from '../../../shared/models/model-settings.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { getConnectedInputs } from '../../document/inputs/connected-inputs.ts';
import type { NodeIndex } from '../../document/node-index.ts';

/** The error as text, as the node shows it. */
export function describeError({ errorMessage, generationErrorDetails: details }: WorkflowNode) {
  // An empty provider message must not leave a bare "Provider:" line, so the prefix is added only
  // when there is text, and empty parts are dropped before joining.
  const providerMessage = textOf(details?.providerMessage);
  return [errorMessage, providerMessage && `Provider: ${providerMessage}`, textOf(details?.action)]
    .filter(Boolean)
    .join('\n');
}

/** A report for developers: the request's provider, model and settings, without the person's texts. */
export function writeErrorReport(
  node: WorkflowNode,
  nodes: NodeIndex,
  { runtime, now }: { runtime: 'desktop' | 'browser'; now: Date },
) {
  // The empty object lets the fields below be read from a node without details; they are then
  // undefined.
  const details = node.generationErrorDetails ?? {};
  const { action, providerMessage, code, statusCode, failedAt } = details;
  // The model noted with the error comes first, since the node may have been given another one
  // after the failure.
  const modelId = textOf(details.modelId) || getNodeModelId(node);
  // May be missing, and turning an invalid date into an ISO string would throw, so it is converted
  // only when set.
  const startedAt = node.generationStartTime;
  const report = {
    schemaVersion: 1,
    error: {
      message: node.errorMessage,
      action,
      providerMessage,
      code,
      statusCode,
      occurredAt: failedAt,
    },
    execution: {
      runtime,
      endpoint: node.type === 'Video' ? '/api/generate-video' : '/api/generate-image',
      nodeType: node.type,
      status: node.status,
    },
    routing: {
      providerId: details.providerId || findCatalogModel(modelId)?.provider || 'unknown',
      modelId,
    },
    settings: { ...pickModelSettings(node), videoMode: node.videoMode },
    inputs: {
      parentCount: node.parentIds.length,
      frameInputCount: node.frameInputs?.length ?? 0,
      hasMediaInput: getConnectedInputs(node, nodes).length > 0,
      promptLength: node.prompt.length,
      promptChipCount: node.promptChips?.length ?? 0,
    },
    timestamps: {
      generationStartedAt: startedAt ? new Date(startedAt).toISOString() : undefined,
      copiedAt: now.toISOString(),
    },
  };
  // Leaves out the fields that are undefined, so a report shows only what is known.
  return JSON.stringify(report, undefined, 2);
}
