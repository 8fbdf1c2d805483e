import type { VideoAdapterRequest } from './provider-adapter.ts';

const filled = (list: readonly string[] = []) => list.filter(Boolean);

/**
 * The reference media without empty entries, by kind. Their order is kept, since the prompt may
 * refer to it.
 */
export const sortReferences = ({
  referenceImages,
  referenceVideos,
  referenceAudios,
}: Partial<VideoAdapterRequest>) => ({
  images: filled(referenceImages),
  videos: filled(referenceVideos),
  audios: filled(referenceAudios),
});
