/*
 * Declares the requests about sign-in, managed credentials, voice, onboarding and feedback, each
 * with a payload contract, an answer type and a delivery rule. The contracts are functions that
 * get the validator's building blocks as an argument, so importing this table doesn't load the
 * validator. Requests that need a signed-in person start from `signedIn` and extend it with their
 * own fields.
 */
import type { AccountSession } from '../account-session.ts';
import type { AuthErrorAnswer } from '../envelope.ts';
import {
  anyObject,
  type Done,
  type Kinds,
  once,
  type RequestContracts,
  repeatable,
  typed,
} from './request.ts';

const signedIn = ({ fields, filledText, text }: Kinds) =>
  fields({ idToken: filledText, timezone: text.optional() });

/**
 * Accepts parameters between the type and the base64 mark, as in
 * `data:audio/webm;codecs=opus;base64,`. It is anchored only at the start, so the data after the
 * comma isn't checked.
 */
const audioHeader = /^data:audio\/[a-z\d.+-]+(?:;[a-z\d.+-]+=[a-z\d.+-]+)*;base64,/i;
// The pattern would run out of memory on a header with millions of parameters.
const LONGEST_HEADER = 10_000;
/**
 * Stricter than the audio header: three picture types, lower case and no parameters.
 */
const pictureHeader = /^data:image\/(?:png|jpeg|webp);base64,/;

/**
 * An attachment of kind 'node' must say which node it is. A `nodeId` of spaces counts as missing,
 * because trimming leaves an empty string. Screenshots and attachments without a kind pass without
 * one.
 */
const attachment = ({ z, fields, textUpTo }: Kinds) =>
  fields({
    name: textUpTo(255),
    mediaType: z.enum(['image/png', 'image/jpeg', 'image/webp']),
    dataUrl: textUpTo(21_000_100).regex(pictureHeader),
    kind: z.enum(['screenshot', 'node']).optional(),
    nodeId: textUpTo(256).optional(),
    runData: textUpTo(131_072).optional(),
  }).refine(({ kind, nodeId }) => kind !== 'node' || nodeId?.trim());

/**
 * Limits the data URLs of one feedback together, counted in characters. The limit for each isn't
 * enough, as two of 21,000,100 would already make 42,000,200.
 */
const ALL_ATTACHMENTS_LENGTH = 30_800_000;

/**
 * `satisfies` checks the entries without widening them, so the request names and answer types stay
 * exact for `RequestName` and for callers.
 */
export const accountRequests = {
  'set-cloud-base-url': {
    payload: ({ fields, webAddress }) => fields({ baseUrl: webAddress }),
    answer: typed<Done>(),
    delivery: repeatable,
  },
  'sign-in-exchange': {
    payload: signedIn,
    answer: typed<AccountSession | AuthErrorAnswer>(),
    delivery: repeatable,
  },
  'restore-local-account': {
    payload: ({ fields, filledText }) => fields({ firebaseUid: filledText.max(128) }),
    answer: typed<{ restored: boolean }>(),
    delivery: repeatable,
  },
  'ensure-managed-provider': {
    payload: (kinds) =>
      signedIn(kinds).extend({
        repairScope: kinds.z.enum(['chat', 'media', 'reve']).optional(),
      }),
    answer: typed<AccountSession>(),
    delivery: repeatable,
  },
  'clear-managed-credentials': {
    payload: anyObject,
    answer: typed<Done>(),
    delivery: repeatable,
  },
  'account-status': {
    payload: signedIn,
    answer: typed<Record<string, unknown> | AuthErrorAnswer>(),
    delivery: repeatable,
  },
  'voice-transcription': {
    // Only the first 10,000 characters are matched, so a header that hasn't reached its `base64,`
    // by then is refused.
    payload: (kinds) =>
      signedIn(kinds).extend({
        audioDataUrl: kinds
          .textUpTo(34_000_000)
          .refine((dataUrl) => audioHeader.test(dataUrl.slice(0, LONGEST_HEADER))),
        durationSeconds: kinds.z.number().positive().max(7200).optional(),
      }),
    answer: typed<Record<string, unknown>>(),
    delivery: once,
  },
  'agent-data-agreement': {
    payload: (kinds) =>
      signedIn(kinds).extend({
        accepted: kinds.z.boolean(),
        policyVersion: kinds.filledText.max(32),
      }),
    answer: typed<Record<string, unknown>>(),
    delivery: once,
  },
  'onboarding-progress': {
    // `stepId` must be there exactly when a step was completed: 'step_completed' without it is
    // refused, and so is 'skipped' with it.
    payload: (kinds) =>
      signedIn(kinds)
        .extend({
          tutorialId: kinds.trimmedText(1, 100),
          version: kinds.z.int().min(1),
          action: kinds.z.enum(['started', 'step_completed', 'skipped', 'restarted', 'completed']),
          mutationId: kinds.uuid,
          stepId: kinds.trimmedText(1, 100).optional(),
        })
        .refine(({ action, stepId }) => (action === 'step_completed') === (stepId !== undefined)),
    answer: typed<unknown>(),
    delivery: once,
  },
  feedback: {
    // The message is measured after trimming, so ten spaces don't count as ten characters. Four
    // screenshots of 7,700,000 characters each just fit the common limit.
    payload: (kinds) =>
      signedIn(kinds).extend({
        message: kinds.trimmedText(10, 4000),
        screenshots: kinds.z
          .array(attachment(kinds))
          .max(4)
          .refine(
            (all) =>
              all.reduce((sum, { dataUrl }) => sum + dataUrl.length, 0) <= ALL_ATTACHMENTS_LENGTH,
          )
          .default([]),
        diagnostics: kinds.textUpTo(131_072).optional(),
      }),
    answer: typed<unknown>(),
    delivery: once,
  },
  'open-in-browser': {
    payload: ({ fields, webAddress }) => fields({ url: webAddress }),
    answer: typed<Done>(),
    delivery: once,
  },
} satisfies RequestContracts;
