import type { AppliedOperation, TransactionWarning } from '../../../shared/agent/run.ts';
import type { CanvasChange, CanvasDocument } from '../document.ts';

export type CanvasTransactionResult = AppliedTransaction | FailedTransaction;

export interface AppliedTransaction {
  ok: true;
  /** What has to happen to the canvas, all of it as one step. */
  changes: readonly CanvasChange[];
  /** The canvas as it is then. */
  document: CanvasDocument;
  /** The ids of the new nodes under the names that the agent gave them. */
  createdNodeIds: Record<string, string>;
  appliedOperations: AppliedOperation[];
  warnings: TransactionWarning[];
}

export interface FailedTransaction {
  ok: false;
  errorCode: TransactionErrorCode;
  message: string;
  operationIndex?: number;
  suggestions?: unknown;
}

export type TransactionErrorCode =
  | 'schemaInvalid'
  | 'clientRefDuplicate'
  | 'nodeTypeUnsupported'
  | 'referenceAssetMissing'
  | 'modelCapabilityRejected'
  | 'nodeNotFound'
  | 'patchInvalid'
  | 'connectionInvalid'
  | 'connectionCycle'
  | 'selectedVideoFrameInputConflict'
  | 'mediaOperationInvalid'
  | 'queueTargetInvalid';

/** Thrown by an operation that can't be done; the agent reads the message. */
export class TransactionRefusal extends Error {
  readonly errorCode: TransactionErrorCode;
  readonly suggestions: unknown;

  constructor(errorCode: TransactionErrorCode, message: string, suggestions?: unknown) {
    super(message);
    this.errorCode = errorCode;
    this.suggestions = suggestions;
  }
}

/** Refuses with what a rule says; a rule without objections says nothing. */
export function insist(
  objection: string | undefined,
  errorCode: TransactionErrorCode,
  suggestions?: unknown,
) {
  if (objection) throw new TransactionRefusal(errorCode, objection, suggestions);
}
