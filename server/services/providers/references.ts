import type { VideoAdapterRequest } from './provider-adapter.ts';

const filled = (list: readonly string[] = []) => list.filter(Boolean);

/** What a clip is to be made after, each kind in the order that the prompt may name. */
export const sortReferences = ({
  referenceImages,
  referenceVideos,
  referenceAudios,
}: Partial<VideoAdapterRequest>) => ({
  images: filled(referenceImages),
  videos: filled(referenceVideos),
  audios: filled(referenceAudios),
});
