import { z } from 'zod';
import { anyObject, fields, filledText, text } from './kinds.ts';

const savedMedia = fields({ sourceUrl: filledText, defaultFilename: filledText.optional() });

export const shellContracts = {
  'development-account': anyObject,
  'telemetry-snapshot': anyObject,
  'updater-state': anyObject,
  'check-for-updates': anyObject,
  'install-update': anyObject,
  'read-clipboard': anyObject,
  'write-clipboard': fields({
    text: text.optional(),
    html: text.optional(),
    imageDataUrl: text.optional(),
    imageSourceUrl: text.optional(),
  }).refine((content) => Object.values(content).some(Boolean)),
  'microphone-access': anyObject,
  'save-media-to-device': savedMedia,
  'save-all-media-to-device': fields({ items: z.array(savedMedia).min(1).max(100) }),
};
