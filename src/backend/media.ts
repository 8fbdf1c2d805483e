import { Failure } from '../../shared/failure.ts';
import type { Payload } from '../../shared/ipc-contracts.ts';
import type {
  FrozenFrame,
  MediaSaveResult,
  MediaType,
  TrimmedMedia,
} from '../../shared/library-documents.ts';
import { ASSET_TOO_LARGE, MAX_ASSET_UPLOAD_BYTES } from '../../shared/media-types.ts';
import { WINDOW_TOKEN_HEADER } from '../../shared/window-token.ts';
import { callShell } from './shell.ts';

/** Puts one frame of a video into the library as a picture. */
export const freezeFrame = (request: {
  videoUrl: string;
  timeSeconds: number;
  nodeId: string;
}): Promise<FrozenFrame> => callShell('freeze-frame', request);

/** Cuts a part out of a clip of the library, into a clip of its own. */
export const trimVideo = (cut: Payload<'trim-video'>): Promise<TrimmedMedia> =>
  callShell('trim-video', cut);

/** The same for a sound. */
export const trimAudio = (cut: Payload<'trim-audio'>): Promise<TrimmedMedia> =>
  callShell('trim-audio', cut);

/** Puts a picture, a clip or a sound that the page holds into the library. */
export const saveMedia = (media: Payload<'save-media'>): Promise<MediaSaveResult> =>
  callShell('save-media', media);

interface Upload {
  type: MediaType;
  prompt: string;
  /** How much of it has arrived, from 0 to 1. */
  onProgress?: (share: number) => void;
  signal?: AbortSignal;
}

const NOT_ARRIVED = 'The file did not arrive. Try again.';

/** Something between the page and its server may answer with a page of its own. */
function readAnswer(text: string): MediaSaveResult & { error?: string } {
  try {
    return JSON.parse(text);
  } catch {
    return {} as MediaSaveResult;
  }
}

/** Puts a file into the library, as it is: as text, a film would fill the page's memory. */
export async function uploadMedia(file: Blob, { type, prompt, ...watch }: Upload) {
  if (file.size > MAX_ASSET_UPLOAD_BYTES) throw new Failure(ASSET_TOO_LARGE);
  const { baseUrl, windowToken } = await callShell('backend-address');
  const address = `${baseUrl}/api/assets/${type}/file?${new URLSearchParams({ prompt })}`;
  return new Promise<MediaSaveResult>((resolve, reject) => {
    // `fetch` doesn't tell how far it is.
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
