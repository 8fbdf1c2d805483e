import { enableCompileCache, registerHooks } from 'node:module';
import { join } from 'node:path';

// Half of the time until the first window goes into compiling the shell's modules.
enableCompileCache(join(import.meta.dirname, '../../node_modules/.cache/desktop'));

const standIn = new URL('./electron.ts', import.meta.url).href;

registerHooks({
  resolve: (specifier, context, nextResolve) =>
    specifier === 'electron'
      ? { url: standIn, format: 'module-typescript', shortCircuit: true }
      : nextResolve(specifier, context),
});
