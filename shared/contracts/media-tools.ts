/*
 * Declares the requests that cut video and audio, take a frame, describe pictures and rework
 * prompts. The two trims write files and share the fields of `cut`; the others use `once`. No
 * request here is repeated after a lost answer.
 */
import type { FrozenFrame, TrimmedMedia } from '../library-documents.ts';
import { type Kinds, once, type RequestContracts, typed, writingFiles } from './request.ts';

// JSON turns an unknown length (NaN) into null. The service has the error message for that.
const cut = ({ z, text }: Kinds) => ({
  startTime: z.number().min(0).nullish(),
  endTime: z.number().min(0).nullish(),
  nodeId: text.optional(),
});

export const mediaToolRequests = {
  'trim-video': {
    // `cut` returns bare fields and not a finished contract, which is why it is spread in here
    // beside the address.
    payload: (kinds) => kinds.fields({ videoUrl: kinds.filledText, ...cut(kinds) }),
    answer: typed<TrimmedMedia>(),
    delivery: writingFiles,
  },
  'trim-audio': {
    payload: (kinds) => kinds.fields({ audioUrl: kinds.filledText, ...cut(kinds) }),
    answer: typed<TrimmedMedia>(),
    delivery: writingFiles,
  },
  'freeze-frame': {
    // `timeSeconds` may be null or missing, like the times of a cut, so an unknown position isn't
    // refused by the contract.
    payload: ({ z, fields, filledText, text }) =>
      fields({
        videoUrl: filledText,
        timeSeconds: z.number().min(0).nullish(),
        nodeId: text.optional(),
      }),
    answer: typed<FrozenFrame>(),
    delivery: once,
  },
  'analyze-image': {
    // The optional fields may be left out, but an empty string is refused, so callers must omit a
    // value that they don't have.
    payload: ({ fields, filledText }) =>
      fields({
        imageUrl: filledText,
        prompt: filledText.optional(),
        modelName: filledText.optional(),
        idToken: filledText.optional(),
        timezone: filledText.optional(),
      }),
    answer: typed<{ analysis: string; model: string }>(),
    delivery: once,
  },
  'improve-prompt': {
    // Something to work from is required: a prompt that isn't blank, or at least one input. A
    // prompt of spaces without inputs is refused, while a missing prompt with one picture passes.
    // The defaults are filled in before this check, so it can read `prompt` and `inputs` without
    // testing for undefined. Between 1 and 120 models must be offered, each with an id that isn't
    // blank after trimming.
    payload: ({ z, fields, filledText, text, textUpTo, trimmedText }) =>
      fields({
        prompt: text.default(''),
        previousImprovedPrompt: text.optional(),
        mode: z.enum(['improve', 'adjust-model']),
        nodeType: z.enum(['image', 'video']),
        nodeVariant: z.enum([
          'text-to-image',
          'image-to-image',
          'multi-image',
          'text-to-video',
          'image-to-video',
          'frame-to-frame',
          'reference',
          'motion-control',
          'extend',
          'video-edit',
        ]),
        currentModelId: textUpTo(200).default(''),
        availableModels: z
          .array(
            fields({
              id: trimmedText(1, 200),
              name: textUpTo(200).optional(),
              provider: textUpTo(100).optional(),
            }),
          )
          .min(1)
          .max(120),
        inputs: z
          .array(
            fields({
              kind: z.enum(['image', 'video', 'audio']),
              url: filledText,
              mediaType: textUpTo(100).optional(),
            }),
          )
          .default([]),
        idToken: filledText.optional(),
        timezone: filledText.optional(),
      }).refine(({ prompt, inputs }) => prompt.trim() !== '' || inputs.length > 0),
    answer: typed<{
      improvedPrompt: string;
      recommendedModelIds: string[];
      analysisModel: string | null;
      model: string;
    }>(),
    delivery: once,
  },
  'describe-image': {
    // Here the prompt is required, unlike in 'analyze-image', where it may be left out.
    payload: ({ fields, filledText }) => fields({ imageUrl: filledText, prompt: filledText }),
    answer: typed<{ description: string }>(),
    delivery: once,
  },
  'optimize-prompt': {
    payload: ({ fields, filledText }) => fields({ prompt: filledText }),
    answer: typed<{ optimizedPrompt: string }>(),
    delivery: once,
  },
} satisfies RequestContracts;
