import { fal } from '../fal/provider.ts';
import { google } from '../gemini/provider.ts';
import { kie } from '../kie/provider.ts';
import { openai } from '../openai/provider.ts';
import { openrouter } from '../openrouter/provider.ts';
import { isPikaConfigured } from '../pika/api.ts';
import { pika } from '../pika/provider.ts';
import type { GenerationProvider } from '../providers/provider.ts';
import { runware } from '../runware/provider.ts';
import { vertex } from '../vertex/provider.ts';
import { xai } from '../xai/provider.ts';

/** The providers of images and videos. The first one that accepts a model serves it. */
export const GENERATION_PROVIDERS: GenerationProvider[] = [
  openai,
  openrouter,
  fal,
  kie,
  runware,
  ...(isPikaConfigured() ? [pika] : []),
  vertex,
  xai,
  google,
];
