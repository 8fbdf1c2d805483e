import { z } from 'zod';
import { fields, filledText, text, textUpTo, trimmedText } from './kinds.ts';

const seconds = z.number().min(0);
const cut = { startTime: seconds, endTime: seconds, nodeId: text.optional() };

export const mediaToolContracts = {
  'trim-video': fields({ videoUrl: filledText, ...cut }),
  'trim-audio': fields({ audioUrl: filledText, ...cut }),
  'freeze-frame': fields({ videoUrl: filledText, timeSeconds: seconds, nodeId: text.optional() }),
  'analyze-image': fields({
    imageUrl: filledText,
    prompt: filledText.optional(),
    modelName: filledText.optional(),
    idToken: filledText.optional(),
    timezone: filledText.optional(),
  }),
  'improve-prompt': fields({
    prompt: textUpTo(20_000).default(''),
    previousImprovedPrompt: textUpTo(20_000).optional(),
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
          url: filledText.max(32_000_000),
          mediaType: textUpTo(100).optional(),
        }),
      )
      .max(8)
      .default([]),
    idToken: filledText.optional(),
    timezone: filledText.optional(),
  }).refine(({ prompt, inputs }) => prompt.trim() !== '' || inputs.length > 0),
  'describe-image': fields({ imageUrl: filledText, prompt: filledText }),
  'optimize-prompt': fields({ prompt: filledText }),
};
