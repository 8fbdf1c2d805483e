import type { AppLocals } from '../app-locals.ts';

/** The Gemini key for the backend's own requests; empty when there is none. */
export const resolveGeminiApiKey = (
  { GEMINI_API_KEY }: Pick<AppLocals, 'GEMINI_API_KEY'>,
  environment = process.env,
) => (GEMINI_API_KEY || environment.GEMINI_API_KEY || environment.GOOGLE_API_KEY || '').trim();
