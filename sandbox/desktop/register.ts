import { enableCompileCache, registerHooks } from 'node:module';
import { join } from 'node:path';

// Caches the compiled modules, which halves the time until the first window opens.
enableCompileCache(join(import.meta.dirname, '../../node_modules/.cache/desktop'));

const standIn = new URL('./electron.ts', import.meta.url).href;

registerHooks({
  resolve: (specifier, context, nextResolve) =>
    specifier === 'electron'
      ? { url: standIn, format: 'module-typescript', shortCircuit: true }
      : nextResolve(specifier, context),
});
