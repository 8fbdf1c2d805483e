import type { FrozenFrame } from '../../shared/library-documents.ts';
import { callShell } from './shell.ts';

/** Puts one frame of a video into the library as a picture. */
export const freezeFrame = (request: {
  videoUrl: string;
  timeSeconds: number;
  nodeId: string;
}): Promise<FrozenFrame> => callShell('freeze-frame', request);
