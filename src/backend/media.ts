import type { Payload } from '../../shared/ipc-contracts.ts';
import type { FrozenFrame, MediaSaveResult } from '../../shared/library-documents.ts';
import { callShell } from './shell.ts';

/** Puts one frame of a video into the library as a picture. */
export const freezeFrame = (request: {
  videoUrl: string;
  timeSeconds: number;
  nodeId: string;
}): Promise<FrozenFrame> => callShell('freeze-frame', request);

/** Puts a picture, a clip or a sound that the page holds into the library. */
export const saveMedia = (media: Payload<'save-media'>): Promise<MediaSaveResult> =>
  callShell('save-media', media);
