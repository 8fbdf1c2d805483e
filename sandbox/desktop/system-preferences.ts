import { failOnUnknownParts } from './strict.ts';

/** The microphone's permission exists only on macOS, where the browser asks for it itself. */
const macOnly = {
  getMediaAccessStatus: () => 'granted' as const,
  askForMediaAccess: async () => true,
};

export const systemPreferences = failOnUnknownParts(
  'systemPreferences',
  process.platform === 'darwin' ? macOnly : {},
);
