import { z } from 'zod';
import {
  anyObject,
  fields,
  filledText,
  text,
  textUpTo,
  trimmedText,
  uuid,
  webAddress,
} from './kinds.ts';

const signedIn = fields({ idToken: filledText, timezone: text.optional() });

const audioHeader = /^data:audio\/[a-z\d.+-]+(?:;[a-z\d.+-]+=[a-z\d.+-]+)*;base64,/i;
// On a header of many million parameters the pattern would run out of memory.
const LONGEST_HEADER = 10_000;
const pictureHeader = /^data:image\/(?:png|jpeg|webp);base64,/;

const attachment = fields({
  name: textUpTo(255),
  mediaType: z.enum(['image/png', 'image/jpeg', 'image/webp']),
  dataUrl: textUpTo(21_000_100).regex(pictureHeader),
  kind: z.enum(['screenshot', 'node']).optional(),
  nodeId: textUpTo(256).optional(),
  runData: textUpTo(131_072).optional(),
}).refine(({ kind, nodeId }) => kind !== 'node' || nodeId?.trim());

const ALL_ATTACHMENTS_LENGTH = 30_800_000;

export const accountContracts = {
  'set-cloud-base-url': fields({ baseUrl: webAddress }),
  'sign-in-exchange': signedIn,
  'restore-local-account': fields({ firebaseUid: filledText.max(128) }),
  'ensure-managed-provider': signedIn.extend({
    repairScope: z.enum(['chat', 'media', 'reve']).optional(),
  }),
  'clear-managed-credentials': anyObject,
  'account-status': signedIn,
  'voice-transcription': signedIn.extend({
    audioDataUrl: textUpTo(34_000_000).refine((dataUrl) =>
      audioHeader.test(dataUrl.slice(0, LONGEST_HEADER)),
    ),
    durationSeconds: z.number().positive().max(7200).optional(),
  }),
  'agent-data-agreement': signedIn.extend({
    accepted: z.boolean(),
    policyVersion: filledText.max(32),
  }),
  'onboarding-progress': signedIn
    .extend({
      tutorialId: trimmedText(1, 100),
      version: z.int().min(1),
      action: z.enum(['started', 'step_completed', 'skipped', 'restarted', 'completed']),
      mutationId: uuid,
      stepId: trimmedText(1, 100).optional(),
    })
    .refine(({ action, stepId }) => (action === 'step_completed') === (stepId !== undefined)),
  feedback: signedIn.extend({
    message: trimmedText(10, 4000),
    screenshots: z
      .array(attachment)
      .max(4)
      .refine(
        (all) =>
          all.reduce((sum, { dataUrl }) => sum + dataUrl.length, 0) <= ALL_ATTACHMENTS_LENGTH,
      )
      .default([]),
    diagnostics: textUpTo(131_072).optional(),
  }),
  'open-in-browser': fields({ url: webAddress }),
};
