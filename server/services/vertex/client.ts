import { Failure } from '../../../shared/failure.ts';
import type { Fields } from '../../../shared/fields.ts';
import { type OrderWatch, paidRequest } from '../../../shared/services/paid-request.ts';
import { withoutTrailingSlashes } from '../../utils/cloud-base-url.ts';
import { parseDataUrl } from '../gemini/files.ts';
import { askGoogle } from '../gemini/google-api.ts';
import { parseCredentials, signIn } from './account.ts';

export const SERVICE = 'Google Vertex';
/** A finished clip stands in the answer, and may come slowly. */
const LONGEST_SILENCE_MS = 2 * 60_000;
const FAILURE = 'Google Vertex answered';

/** Where Vertex AI runs a model. */
type Location = 'global' | 'us-central1';

function hostOf(location: Location) {
  const region = location === 'global' ? '' : `${location}-`;
  const host = process.env.MORLAVEX_VERTEX_API_URL || `https://${region}aiplatform.googleapis.com`;
  return `${withoutTrailingSlashes(host)}/v1beta1`;
}

/** Speaks for one service account. Fails when its text is none, before anything is sent. */
export function createClient(serviceAccountJson: string, location: Location) {
  const account = parseCredentials(serviceAccountJson);
  const project = `projects/${encodeURIComponent(account.projectId)}/locations/${location}`;

  const send = (token: string, path: string, body?: object, longestSilenceMs?: number) =>
    askGoogle(`${hostOf(location)}/${path}`, {
      method: body ? 'POST' : 'GET',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
      body: body && JSON.stringify(body),
      longestSilenceMs,
      failure: FAILURE,
    });

  return {
    /** What costs nothing. */
    async ask(path: string, body?: object) {
      return send(await signIn(account), `${project}/${path}`, body, LONGEST_SILENCE_MS);
    },

    /** Google's own models belong to no project. */
    async readModel(model: string) {
      return send(await signIn(account), modelPath(model), undefined, LONGEST_SILENCE_MS);
    },

    /** The one request that costs money. */
    async order(path: string, body: object, { onStatus, recall }: OrderWatch): Promise<Fields> {
      const token = await signIn(account).catch((cause: Failure) => {
        const { statusCode = cause instanceof Failure ? 400 : 503 } = cause;
        if (statusCode < 500) throw cause;
        const message = `Couldn't reach ${SERVICE}, so nothing was ordered. Check your connection and try again.`;
        throw new Failure(message, { code: 'SERVICE_UNREACHABLE', statusCode: 503, cause });
      });
      const pay = () => send(token, `${project}/${path}`, body);
      return paidRequest(SERVICE, pay, { onStatus, recall });
    },
  };
}

export const modelPath = (model: string) => `publishers/google/models/${encodeURIComponent(model)}`;

/** The type and the base64 data of an input. */
export function readInline(dataUrl: string, refusal: string) {
  try {
    const { mimeType, base64 } = parseDataUrl(dataUrl);
    return { mimeType, data: base64 };
  } catch {
    throw new Failure(refusal);
  }
}
