import { z } from 'zod';
import { fields, filledText, text } from './kinds.ts';

const signedInImage = fields({
  imageDataUrl: filledText,
  idToken: filledText,
  timezone: text.optional(),
});

export const imageToolContracts = {
  'remove-background': signedInImage.extend({ prompt: filledText.optional() }),
  upscale: signedInImage.extend({
    factor: z.int().min(1).max(4).optional(),
    prompt: filledText.optional(),
  }),
  outpaint: signedInImage.extend({
    targetAspectRatio: text.regex(/^\d{1,4}:\d{1,4}$/),
    mode: z.enum(['exact', 'inspire']).optional(),
    prompt: text.optional(),
  }),
};
