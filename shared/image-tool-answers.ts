import type { ReveError } from './reve-errors.ts';

export interface EditedPicture {
  imageDataUrl: string;
  /** What the gateway calls the answer. */
  operationId?: string;
}

export interface ImageToolResult extends EditedPicture {
  usageRequestId: string;
  usageReservationId: string;
}

/** A tool that failed answers too: the reason, in words fit to show. */
export type ImageToolEnvelope =
  | { ok: true; data: ImageToolResult }
  | { ok: false; error: Omit<ReveError, 'technicalMessage' | 'details'> };
