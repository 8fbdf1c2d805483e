import { z } from 'zod';

const text = z.string().trim().catch('');
/** One value or a list; whatever is no filled text is left out. */
const media = z.preprocess(
  (value) => [value].flat().filter((one) => typeof one === 'string' && one),
  z.array(z.string()),
);

/** The fields of a generation request that managed models know. */
const managedMediaRequest = z.object({
  imageModel: text,
  videoModel: text,
  prompt: z.string().catch(''),
  imageBase64: media,
  lastFrameBase64: media,
  referenceImages: media,
  referenceVideos: media,
  motionReferenceUrl: media,
  videoMode: text,
  aspectRatio: text,
  resolution: text,
  /** Seconds; 0 when the request names none. */
  duration: z.coerce.number().catch(0),
});

export type ManagedMediaRequest = z.output<typeof managedMediaRequest>;

export const readManagedMediaRequest = (payload: object): ManagedMediaRequest =>
  managedMediaRequest.parse(payload);
