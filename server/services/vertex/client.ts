import { Failure } from '../../../shared/failure.ts';
import type { Fields } from '../../../shared/fields.ts';
import {
  NEVER_REACHED,
  type OrderWatch,
  paidRequest,
  type Upload,
} from '../../../shared/services/paid-request.ts';
import { withoutTrailingSlashes } from '../../../shared/without-trailing-slashes.ts';
import { parseDataUrl } from '../../utils/data-url.ts';
import { askGoogle } from '../gemini/google-api.ts';
import { parseCredentials, signIn } from './account.ts';

export const SERVICE = 'Google Vertex';
/** The longest time without data. An answer may contain a whole video and arrive slowly. */
const LONGEST_SILENCE_MS = 2 * 60_000;
const FAILURE = 'Google Vertex answered';

/** The region in which a model runs. */
type Location = 'global' | 'us-central1';

function hostOf(location: Location) {
  const region = location === 'global' ? '' : `${location}-`;
  const host = process.env.MORLAVEX_VERTEX_API_URL || `https://${region}aiplatform.googleapis.com`;
  return `${withoutTrailingSlashes(host)}/v1beta1`;
}

/**
 * Creates a client for one service account. Throws for an invalid account before anything is sent.
 */
export function createClient(serviceAccountJson: string, location: Location) {
  const account = parseCredentials(serviceAccountJson);
  const project = `projects/${encodeURIComponent(account.projectId)}/locations/${location}`;

  const send = (
    token: string,
    path: string,
    body?: object,
    longestSilenceMs?: number,
    upload?: Upload,
  ) =>
    askGoogle(`${hostOf(location)}/${path}`, {
      method: body ? 'POST' : 'GET',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
      body: body && JSON.stringify(body),
      longestSilenceMs,
      upload,
      failure: FAILURE,
    });

  return {
    /** Sends a free request. */
    async ask(path: string, body?: object) {
      return send(await signIn(account), `${project}/${path}`, body, LONGEST_SILENCE_MS);
    },

    /** Reads one of Google's own models, which belong to no project. */
    async readModel(model: string) {
      return send(await signIn(account), modelPath(model), undefined, LONGEST_SILENCE_MS);
    },

    /** Sends a paid request. */
    async order(
      path: string,
      body: object,
      { onStatus, cancelSignal }: OrderWatch,
    ): Promise<Fields> {
      const token = await signIn(account).catch((cause: Failure) => {
        const { statusCode = cause instanceof Failure ? 400 : 503 } = cause;
        if (statusCode < 500) throw cause;
        const message = `Couldn't reach ${SERVICE}, so nothing was ordered. Check your connection and try again.`;
        throw new Failure(message, { ...NEVER_REACHED, cause });
      });
      const pay = (upload: Upload) => send(token, `${project}/${path}`, body, undefined, upload);
      return paidRequest(SERVICE, pay, { onStatus, cancelSignal });
    },
  };
}

export const modelPath = (model: string) => `publishers/google/models/${encodeURIComponent(model)}`;

/** The MIME type and the base64 data of an input. */
export function readInline(dataUrl: string, refusal: string) {
  try {
    const { mimeType, base64 } = parseDataUrl(dataUrl);
    return { mimeType, data: base64 };
  } catch {
    throw new Failure(refusal);
  }
}
