import { fal } from './fal.ts';
import { google } from './google.ts';
import { openai } from './openai.ts';
import type { GenerationProvider } from './provider.ts';
import { xai } from './xai.ts';

/** The outside media services that this version works with. Of several that match, the first serves. */
export const GENERATION_PROVIDERS: GenerationProvider[] = [openai, fal, xai, google];
