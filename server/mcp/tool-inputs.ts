/*
 * Zod schemas for the arguments of tools that work without the page, with a few building blocks
 * that the catalogue reuses. The objects are strict, so an unknown field fails the parse.
 */
import { z } from 'zod';
import type { OrderField } from '../../shared/generation-settings.ts';

/** The inputs of the tools that the backend runs. The backend checks them again. */

export const clientId = z.string().min(1).max(100);
const offset = z.int().min(0);
const limit = z.int().min(1).max(100);
/**
 * Plain fields, not a schema, so that they can be spread into other strict objects. Both may be
 * left out; a limit of 0 or 101 is refused.
 */
export const paging = { offset: offset.optional(), limit: limit.optional() };

export const mediaType = z.enum(['image', 'video']);

export const listModelsInput = z.strictObject({
  type: mediaType.optional(),
  providerId: z.string().min(1).max(100).optional(),
  clientId: clientId.optional(),
});

/** These are chosen on the canvas only. */
type CanvasSetting =
  | 'webSearch'
  | 'thinkingLevel'
  | 'grokImagineMode'
  | 'autoCrop'
  | Extract<OrderField<'image'>, `kling${string}`>;

/** The settings of a generation without a canvas node. */
export const quickSettings = z.strictObject({
  aspectRatio: z.string().max(30).optional(),
  resolution: z.string().max(30).optional(),
  duration: z.number().positive().max(60).optional(),
  generateAudio: z.boolean().optional(),
  imageQuality: z.enum(['low', 'medium', 'high', 'auto']).optional(),
  transparentBackground: z.boolean().optional(),
  variations: z.literal([1, 2, 4]).optional(),
} satisfies Record<Exclude<OrderField<'image' | 'video'>, CanvasSetting>, z.ZodType>);

/**
 * Checks only the length. Whether the path exists or lies inside the folder can't be seen from the
 * text.
 */
const mediaFile = z
  .string()
  .min(1)
  .max(4096)
  .describe('A media file inside workingDirectory; relative paths are resolved there.');

/**
 * The prompt is trimmed before its length is checked, so blank text is refused. The schema does
 * not relate fields to each other: a lastFrame with type image still passes.
 */
export const generateMediaInput = z.strictObject({
  requestId: z
    .string()
    .min(1)
    .max(100)
    .describe(
      'Unique ID for this generation. Reuse the same ID and inputs after a timeout to avoid duplicate charges.',
    ),
  type: mediaType,
  modelId: z.string().min(1).max(200),
  prompt: z.string().trim().min(1).max(50_000),
  workingDirectory: z
    .string()
    .min(1)
    .max(4096)
    .describe('Absolute path to the coding agent’s existing working directory on this computer.'),
  outputName: z
    .string()
    .max(100)
    .regex(/^[A-Za-z0-9][\w-]*$/)
    .describe(
      'Optional filename stem; the job ID, result number and media extension are appended. Existing files are never overwritten.',
    )
    .optional(),
  settings: quickSettings.optional(),
  inputImages: z
    .array(mediaFile)
    .max(8)
    .describe('Input images, or the first frame for image-to-video.')
    .optional(),
  lastFrame: mediaFile.optional(),
  referenceImages: z.array(mediaFile).max(50).optional(),
  referenceVideos: z.array(mediaFile).max(10).optional(),
  referenceAudios: z.array(mediaFile).max(10).optional(),
  clientId: clientId.describe('Reuse one ID for this agent conversation.').optional(),
});
export type GenerateMediaInput = z.infer<typeof generateMediaInput>;

/**
 * The job ID is quick- and 64 lowercase hex digits, the same pattern that the export checks before
 * it builds file names.
 */
export const getGenerationInput = z.strictObject({
  jobId: z.string().regex(/^quick-[0-9a-f]{64}$/),
  clientId: clientId.optional(),
});

/**
 * Refuses slashes, backslashes and the null character, so an ID can't contain a path separator.
 */
const runId = z
  .string()
  .min(1)
  .max(200)
  .regex(/^[^/\\\0]+$/);

/**
 * Shared by getQueueRun and waitForQueueRun, so both accept afterRevision and timeoutMs. The cap
 * of 25,000 ms is the 25 seconds promised in the description of waitForQueueRun.
 */
export const queueObservationInput = z.strictObject({
  workflowId: runId,
  queueRunId: runId,
  clientId: clientId.optional(),
  afterRevision: z.string().max(100).optional(),
  timeoutMs: z.int().min(0).max(25_000).optional(),
  ...paging,
});
export type QueueObservationInput = z.infer<typeof queueObservationInput>;
