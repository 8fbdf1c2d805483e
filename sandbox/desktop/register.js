import { enableCompileCache, registerHooks } from 'node:module';
import { join } from 'node:path';

// Caches the compiled modules, which halves the time until the first window opens. With the variable, the
// processes that the shell starts do the same. This file is JavaScript, as Node would load its TypeScript
// compiler for it at each start.
const cache = join(import.meta.dirname, '../../node_modules/.cache/desktop');
enableCompileCache(cache);
process.env.NODE_COMPILE_CACHE = cache;

const standIn = new URL('./electron.ts', import.meta.url).href;

registerHooks({
  resolve: (specifier, context, nextResolve) =>
    specifier === 'electron'
      ? { url: standIn, format: 'module-typescript', shortCircuit: true }
      : nextResolve(specifier, context),
});
