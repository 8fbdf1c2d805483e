import { lookUp } from '../fields.ts';

const SIZES: Record<string, string> = {
  '1:1': '1024x1024',
  '3:2': '1536x1024',
  '2:3': '1024x1536',
};
const FURTHER_SIZES: Record<string, string> = { '16:9': '1536x864', '9:16': '864x1536' };

/** OpenAI's size in pixels for an aspect ratio. Undefined if the model has to choose. */
export const openAiSizeOf = (modelId: string, aspectRatio: string) =>
  lookUp(SIZES, aspectRatio) ??
  (modelId.startsWith('gpt-image-2') ? lookUp(FURTHER_SIZES, aspectRatio) : undefined);
