import { Failure } from '../../shared/failure.ts';
import type { Payload } from '../../shared/ipc-contracts.ts';
import type {
  FrozenFrame,
  MediaSaveResult,
  MediaType,
  TrimmedMedia,
} from '../../shared/library-documents.ts';
import { limitConcurrency } from '../../shared/limit-concurrency.ts';
import { ASSET_TOO_LARGE, MAX_ASSET_UPLOAD_BYTES } from '../../shared/media-types.ts';
import { parseJson } from '../../shared/parse-json.ts';
import { WINDOW_TOKEN_HEADER } from '../../shared/window-token.ts';
import { callShell } from './shell.ts';

/** Saves a frame of a video as a picture in the library. */
export const freezeFrame = (request: {
  videoUrl: string;
  timeSeconds: number;
  nodeId: string;
}): Promise<FrozenFrame> => callShell('freeze-frame', request);

/** Saves a part of a clip as a new clip in the library. */
export const trimVideo = (cut: Payload<'trim-video'>): Promise<TrimmedMedia> =>
  callShell('trim-video', cut);

/** Saves a part of a sound as a new sound in the library. */
export const trimAudio = (cut: Payload<'trim-audio'>): Promise<TrimmedMedia> =>
  callShell('trim-audio', cut);

/** Saves media from the page's memory in the library. */
export const saveMedia = (media: Payload<'save-media'>): Promise<MediaSaveResult> =>
  callShell('save-media', media);

interface Upload {
  type: MediaType;
  prompt: string;
  /** Called with the uploaded part of the file, from 0 to 1. */
  onProgress?: (share: number) => void;
  signal?: AbortSignal;
}

const NOT_ARRIVED = 'The file did not arrive. Try again.';

/** Parses the answer. A proxy can answer with an HTML page, which gives an empty object. */
const readAnswer = (text: string) =>
  (parseJson(text) ?? {}) as MediaSaveResult & { error?: string };

/**
 * An upload is answered when the backend has converted the file, which takes minutes for some films. A browser
 * keeps only six requests open to one server, so a few uploads at once leave room for saving.
 */
const inSlot = { picture: limitConcurrency(2), recording: limitConcurrency(2) };

/** Uploads a file into the library. */
export async function uploadMedia(file: Blob, upload: Upload) {
  if (file.size > MAX_ASSET_UPLOAD_BYTES) throw new Failure(ASSET_TOO_LARGE);
  return inSlot[upload.type === 'images' ? 'picture' : 'recording'](() => send(file, upload));
}

/** Sends the file as it is. As base64 text, a long video would fill the page's memory. */
async function send(file: Blob, { type, prompt, ...watch }: Upload) {
  watch.signal?.throwIfAborted();
  const { baseUrl, windowToken } = await callShell('backend-address');
  const address = `${baseUrl}/api/assets/${type}/file?${new URLSearchParams({ prompt })}`;
  return new Promise<MediaSaveResult>((resolve, reject) => {
    // `fetch` doesn't report the progress of uploads.
    const request = new XMLHttpRequest();
    request.upload.onprogress = ({ loaded, total }) => watch.onProgress?.(loaded / total);
    request.onload = () => {
      const { error, ...answer } = readAnswer(request.responseText);
      if (request.status === 200 && answer.url) resolve(answer);
      else reject(new Failure(error || NOT_ARRIVED, { statusCode: request.status }));
    };
    request.onerror = () => reject(new Failure(NOT_ARRIVED));
    request.onabort = () => reject(watch.signal?.reason);
    watch.signal?.addEventListener('abort', () => request.abort());
    request.open('POST', address);
    request.setRequestHeader('Content-Type', file.type || 'application/octet-stream');
    request.setRequestHeader(WINDOW_TOKEN_HEADER, windowToken);
    request.send(file);
  });
}
