/*
 * Declares the three paid edits of a single picture. Each extends `signedInImage` with its own
 * options and shares the delivery rule `paidEdit`.
 */
import type { ImageToolEnvelope } from '../image-tool-answers.ts';
import { type Delivery, type Kinds, type RequestContracts, typed } from './request.ts';

const signedInImage = ({ fields, filledText, text }: Kinds) =>
  fields({
    imageDataUrl: filledText,
    idToken: filledText,
    timezone: text.optional(),
  });

/**
 * Not repeated after a lost answer, because the first order may already have been carried out and
 * a second would be another paid edit.
 */
const paidEdit: Delivery = { mayRepeat: false, isPaidOrder: true, isAwaitedAtEnd: true };

export const imageToolRequests = {
  'remove-background': {
    payload: (kinds) => signedInImage(kinds).extend({ prompt: kinds.filledText.optional() }),
    answer: typed<ImageToolEnvelope>(),
    delivery: paidEdit,
  },
  upscale: {
    payload: (kinds) =>
      signedInImage(kinds).extend({
        factor: kinds.z.int().min(1).max(4).optional(),
        prompt: kinds.filledText.optional(),
      }),
    answer: typed<ImageToolEnvelope>(),
    delivery: paidEdit,
  },
  outpaint: {
    // The ratio is two whole numbers with a colon: '16:9' passes, while '16x9' and '1.91:1' are
    // refused.
    payload: (kinds) =>
      signedInImage(kinds).extend({
        targetAspectRatio: kinds.text.regex(/^\d{1,4}:\d{1,4}$/),
        mode: kinds.z.enum(['exact', 'inspire']).optional(),
        prompt: kinds.text.optional(),
      }),
    answer: typed<ImageToolEnvelope>(),
    delivery: paidEdit,
  },
} satisfies RequestContracts;
