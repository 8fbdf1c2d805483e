import { strict } from './strict.ts';

/** Only macOS guards the microphone for every program; there the browser asks for itself. */
const macOnly = {
  getMediaAccessStatus: () => 'granted' as const,
  askForMediaAccess: async () => true,
};

export const systemPreferences = strict(
  'systemPreferences',
  process.platform === 'darwin' ? macOnly : {},
);
