/*
 * Ties the name of each request to the shell to three things: a check of its payload, the type of
 * its answer and a way of delivery. The answer's type is given as a type argument, which is gone
 * at run time, so an actual answer isn't compared with it here. `satisfies` checks the table but
 * keeps its exact names and answer types for callers. Both requests that save media share one
 * definition of an item.
 */
import type { UpdateState } from '../update-state.ts';
import {
  anyObject,
  type Done,
  type Kinds,
  once,
  type RequestContracts,
  repeatable,
  typed,
  writingFiles,
} from './request.ts';

/** The account that signs in automatically during development. */
export interface DevelopmentAccount {
  email: string;
  password: string;
}

export interface BackendAddress {
  baseUrl: string;
  /** Proves to the backend that this window asks: header `X-Morlavex-Window` or query `windowToken`. */
  windowToken: string;
}

/** The answer when the user closed the dialog. */
interface Cancelled {
  success: false;
  canceled: true;
}

/**
 * Takes `kinds` like the other payloads, so it serves directly as a payload and, when called, as
 * the entry of a list.
 */
const savedMedia = ({ fields, filledText }: Kinds) =>
  fields({ sourceUrl: filledText, defaultFilename: filledText.optional() });

export const shellRequests = {
  'backend-address': {
    payload: anyObject,
    answer: typed<BackendAddress>(),
    delivery: repeatable,
  },
  'development-account': {
    payload: anyObject,
    answer: typed<DevelopmentAccount>(),
    delivery: once,
  },
  'telemetry-snapshot': {
    payload: anyObject,
    answer: typed<Record<string, unknown>>(),
    delivery: once,
  },
  'updater-state': {
    payload: anyObject,
    answer: typed<UpdateState>(),
    delivery: once,
  },
  'check-for-updates': {
    payload: anyObject,
    answer: typed<UpdateState>(),
    delivery: once,
  },
  'install-update': {
    payload: anyObject,
    answer: typed<{ success: boolean }>(),
    delivery: once,
  },
  'read-clipboard': {
    payload: anyObject,
    answer: typed<{ text: string; html: string; imageDataUrl: string }>(),
    delivery: repeatable,
  },
  'write-clipboard': {
    // At least one field must be filled. An empty text counts as nothing: `{ text: '' }` is
    // refused, `{ text: '', html: '<b>a</b>' }` passes.
    payload: ({ fields, text }) =>
      fields({
        text: text.optional(),
        html: text.optional(),
        imageDataUrl: text.optional(),
        imageSourceUrl: text.optional(),
      }).refine((content) => Object.values(content).some(Boolean)),
    answer: typed<Done>(),
    delivery: repeatable,
  },
  'microphone-access': {
    payload: anyObject,
    answer: typed<{ granted: boolean; status: string; message?: string }>(),
    delivery: repeatable,
  },
  'save-media-to-device': {
    payload: savedMedia,
    answer: typed<Cancelled | { success: true; filePath: string }>(),
    delivery: writingFiles,
  },
  'save-all-media-to-device': {
    // An empty list and one of 101 items are refused, and a single bad item refuses the whole
    // list.
    payload: (kinds) => kinds.fields({ items: kinds.z.array(savedMedia(kinds)).min(1).max(100) }),
    answer: typed<Cancelled | { success: true; directory: string; savedFiles: string[] }>(),
    delivery: writingFiles,
  },
} satisfies RequestContracts;
