import type { ManagedResult } from '../../shared/managed-generations.ts';
import { pictureOfOrder } from '../../shared/managed-media/morlavex-managed-media.ts';
import { mediaIdForTask } from '../services/library/library-paths.ts';
import { readIfSound } from '../services/library/library-sidecar.ts';

/** The largest number of pictures in one order. */
const MOST_PICTURES = 4;

/** Finds the saved pictures of an order whose process crashed before it recorded them. */
export function findSavedPictures(imagesDir: string, jobId: string): ManagedResult | undefined {
  const saved = Array.from({ length: MOST_PICTURES }, (_, index) =>
    readIfSound(imagesDir, mediaIdForTask(pictureOfOrder(jobId, index))),
  ).filter((one) => one !== undefined);
  const [first] = saved;
  if (!first) return undefined;
  const resultUrls = saved.map(({ filename }) => `/library/images/${filename}`);
  const origin = first.metadata as ManagedResult['providerGeneration'];
  return {
    resultUrl: resultUrls[0]!,
    resultUrls,
    providerGeneration: { ...origin, statefulEditable: false },
  };
}
