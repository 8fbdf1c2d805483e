import type { ReveError } from './reve-errors.ts';

export interface EditedPicture {
  imageDataUrl: string;
  /** The gateway's id for the operation. */
  operationId?: string;
}

export interface ImageToolResult extends EditedPicture {
  usageRequestId: string;
  usageReservationId: string;
}

/** The answer of an image tool. A failure is an answer too, with a message that can be shown. */
export type ImageToolEnvelope =
  | { ok: true; data: ImageToolResult }
  | { ok: false; error: Omit<ReveError, 'technicalMessage' | 'details'> };
