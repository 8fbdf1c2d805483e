import { fileURLToPath } from 'node:url';
import { build } from 'vite';

const root = fileURLToPath(new URL('..', import.meta.url));

// The page first: it empties `dist`.
await build({ root, logLevel: 'warn' });

await build({
  root,
  configFile: false,
  logLevel: 'warn',
  publicDir: false,
  build: {
    emptyOutDir: false,
    minify: false,
    lib: { entry: 'shell/preload.ts', formats: ['cjs'], fileName: () => 'preload.cjs' },
    rolldownOptions: { external: ['electron'] },
  },
});
