import type { AppliedOperation, TransactionWarning } from '../../../shared/agent/run.ts';
import type { CanvasChange, CanvasDocument } from '../document.ts';

export type CanvasTransactionResult = AppliedTransaction | FailedTransaction;

export interface AppliedTransaction {
  ok: true;
  /** The changes for the canvas, which are one undo step. */
  changes: readonly CanvasChange[];
  /** The canvas after the changes. */
  document: CanvasDocument;
  /** The ids of the new nodes, by the agent's names. */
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

type TransactionErrorCode =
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

/** Thrown when an operation is refused. The agent reads the message. */
export class TransactionRefusal extends Error {
  readonly errorCode: TransactionErrorCode;
  readonly suggestions: unknown;

  constructor(errorCode: TransactionErrorCode, message: string, suggestions?: unknown) {
    super(message);
    this.errorCode = errorCode;
    this.suggestions = suggestions;
  }
}

/** Throws when a rule has returned an objection. */
export function refuseIf(
  objection: string | undefined,
  errorCode: TransactionErrorCode,
  suggestions?: unknown,
) {
  if (objection) throw new TransactionRefusal(errorCode, objection, suggestions);
}
