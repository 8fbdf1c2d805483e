import { z } from 'zod';
import type { OrderField } from './generation-settings.ts';
import type { ProviderGeneration } from './workflow-node.ts';

/** A text field. Like all fields here, it becomes undefined if its value is empty or invalid. */
const text = z.string().min(1).optional().catch(undefined);
const flag = z.boolean().optional().catch(undefined);
const amount = z.coerce.number().positive().optional().catch(undefined);
const measure = z.number().positive();
const media = z.preprocess(
  (value) => [value].flat().filter((one) => typeof one === 'string' && one),
  z.array(z.string()).optional(),
);

const request = {
  prompt: z.string().catch(''),
  nodeId: text,
  workflowId: text,
  /** The queue's run that the job belongs to. */
  runId: text,
  /** The permanent id of the order. A request with the same id returns the outcome of that order. */
  jobId: text,
};

const imageSettings = {
  aspectRatio: text,
  resolution: text,
  imageQuality: text,
  transparentBackground: flag,
  variations: z.coerce
    .number()
    .pipe(z.literal([1, 2, 4]))
    .optional()
    .catch(undefined),
  webSearch: flag,
  thinkingLevel: text,
  klingReferenceMode: text,
  klingFaceIntensity: amount,
  klingSubjectIntensity: amount,
} satisfies Record<OrderField<'image'>, z.ZodType>;

const videoSettings = {
  aspectRatio: text,
  resolution: text,
  /** The length in seconds. */
  duration: amount,
  generateAudio: flag,
  grokImagineMode: text,
  webSearch: flag,
  autoCrop: flag,
} satisfies Record<OrderField<'video'>, z.ZodType>;

/** The order for a picture, from the window to the service. Media are addresses or data URLs. */
export const imageGenerationRequest = z.object({
  ...request,
  ...imageSettings,
  imageModel: text,
  imageBase64: media,
  imageSearch: flag,
  previousInteractionId: text,
});
export type ImageGenerationRequest = z.output<typeof imageGenerationRequest>;

/** The order for a clip. */
export const videoGenerationRequest = z.object({
  ...request,
  ...videoSettings,
  videoModel: text,
  videoMode: z
    .enum([
      'standard',
      'frame-to-frame',
      'extend',
      'reference',
      'motion-control',
      'draft-enhance',
      'video-edit',
    ] as const)
    .optional()
    .catch(undefined),
  /** The frames that the clip starts and ends with. */
  imageBase64: text,
  lastFrameBase64: text,
  referenceImages: media,
  referenceVideos: media,
  referenceAudios: media,
  /** The clip to edit, extend, enhance or take the motion from, with the details of its generation. */
  motionReferenceUrl: text,
  motionReferenceProviderGeneration: z.custom<ProviderGeneration>().optional(),
  /** Its length and size as the window has measured them, for a backend that can't. */
  motionReferenceMeasures: z
    .object({ seconds: measure, width: measure, height: measure })
    .optional()
    .catch(undefined),
  callBackUrl: text,
});
export type VideoGenerationRequest = z.output<typeof videoGenerationRequest>;
