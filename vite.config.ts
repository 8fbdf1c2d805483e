import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { writeLicences } from './scripts/write-licences.ts';

export default defineConfig(({ command }) => ({
  plugins: [react(), writeLicences('licences.txt')],
  // The window opens the page from a file, so every address in it is relative.
  base: './',
  publicDir: 'src/public',
  // Read only when there is no shell to ask: these values serve the page in a browser.
  envPrefix: [
    'APP_SIGN_IN_',
    'APP_BACKEND_BASE_URL',
    'APP_WEBSITE_BASE_URL',
    // A built page holds all of these, and must not hold a password.
    ...(command === 'serve' ? ['APP_DEVELOPMENT_'] : []),
    // Named one by one: the service's secret keys begin with "POSTHOG_" too.
    'POSTHOG_API_URL',
    'POSTHOG_HOST',
    'POSTHOG_UI_HOST',
    'POSTHOG_API_KEY',
    'POSTHOG_PROJECT_TOKEN',
  ],
  // Found only later, it would load a page in development anew while somebody signs in.
  optimizeDeps: { include: ['zod'] },
  build: {
    target: 'chrome136',
    // The list of files that a browser keeps to open the page without a network.
    manifest: 'build-files.json',
    // The window loads from the disk: in kB, and only to notice a package that came in by mistake.
    chunkSizeWarningLimit: 1500,
    // The content policy lets a page from a file load no pictures from there.
    assetsInlineLimit: (file) => file.endsWith('.png'),
    rolldownOptions: {
      output: {
        // Half of the analytics SDK, which comes only where analytics is set up.
        codeSplitting: { groups: [{ name: 'session-recorder', test: /posthog-recorder/ }] },
      },
    },
  },
}));
