import { z } from 'zod';
import { anyObject, fields, filledText, text, webAddress } from './kinds.ts';

const mediaType = z.enum(['images', 'videos', 'audios']);
const wholeNumber = z.int().min(0);

export const libraryContracts = {
  'list-library-assets': anyObject,
  'save-library-asset': anyObject,
  'update-library-asset': fields({
    assetId: filledText,
    sourceImageUrl: filledText,
    faceIndex: wholeNumber,
    prompt: text.optional(),
    specifics: text.optional(),
  }),
  'delete-library-asset': fields({ assetId: filledText }),
  'list-media-history': fields({
    type: mediaType,
    limit: wholeNumber.optional(),
    offset: wholeNumber.optional(),
  }),
  'save-media': fields({
    type: mediaType,
    data: filledText,
    prompt: text.optional(),
    isListed: z.boolean().optional(),
  }),
  'import-image-url': fields({ url: webAddress, prompt: text.optional() }),
  'delete-media': fields({ type: mediaType, assetId: filledText }),
};
