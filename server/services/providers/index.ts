import { fal } from './fal.ts';
import { google } from './google.ts';
import type { GenerationProvider } from './provider.ts';

/** The outside media services that this version works with. Of several that match, the first serves. */
export const GENERATION_PROVIDERS: GenerationProvider[] = [fal, google];
