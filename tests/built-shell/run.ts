import fs from 'node:fs';
import { createRequire, registerHooks } from 'node:module';
import { join, resolve } from 'node:path';
import { createInterface } from 'node:readline';
import type { RequestName } from '../../shared/contracts/index.ts';
import { mayRepeat } from '../../shared/contracts/index.ts';
import { channels } from '../../shared/page-bridge.ts';
import * as runtime from './electron.ts';

/**
 * Loads the built shell on a small imitation of its runtime. Takes `[request, payload]` and
 * `[address]` as lines of JSON, answers each with a line, and before that reports what the shell
 * itself did with the library.
 */
const libraryDir = resolve(process.env.LIBRARY_DIR as string);
const touched: string[] = [];

registerHooks({
  resolve(specifier, context, next) {
    if (specifier !== 'electron') {
      if (/^(sharp|node:sqlite)$/.test(specifier)) touched.push(specifier);
      return next(specifier, context);
    }
    const url = new URL('./electron.ts', import.meta.url).href;
    return { url, format: 'module-typescript', shortCircuit: true };
  },
});

const WORK = /^(readFile|readdir|writeFile|appendFile|copyFile|rename|open)(Sync)?$/;
for (const [place, files] of Object.entries({ fs, promises: fs.promises }) as [string, object][]) {
  for (const [name, work] of Object.entries(files)) {
    // Media are passed on as streams, and those begin with this one.
    const isStream = place === 'fs' && name === 'open';
    if (typeof work !== 'function' || !WORK.test(name) || isStream) continue;
    Object.assign(files, {
      [name](...given: unknown[]) {
        if (String(given[0]).startsWith(libraryDir)) touched.push(`${place}.${name} ${given[0]}`);
        return work.apply(this, given);
      },
    });
  }
}

const say = (answer: unknown) => process.stdout.write(`${JSON.stringify({ answer, touched })}\n`);

createRequire(import.meta.url)(join(process.cwd(), 'dist/shell/main.cjs'));

async function follow(name: string, payload: object) {
  if (name === 'quit') return runtime.app.quit();
  if (name === 'shut-down') return runtime.shutDown();
  if (name === 'windows') return say(runtime.windows.map(({ options }) => options));
  if (name === 'right-click') {
    runtime.windows[0]?.webContents.emit('context-menu', {}, payload);
    return say(runtime.menus);
  }
  if (name.startsWith('app:')) {
    const response = (await runtime.handlers.get('app')?.(new Request(name))) as Response;
    const { length } = new Uint8Array(await response.arrayBuffer());
    return say([response.status, response.headers.get('content-type'), length > 0]);
  }
  const request = {
    name,
    mayRepeat: mayRepeat(name as RequestName, payload),
    payload: new TextEncoder().encode(JSON.stringify(payload)),
  };
  const event = { senderFrame: { url: runtime.windows[0]?.url, parent: null } };
  const answer = await runtime.handlers.get(channels.request)?.(event, request);
  say(JSON.parse(new TextDecoder().decode(answer as Uint8Array)));
}

createInterface({ input: process.stdin }).on('line', (line) => {
  const [name, payload] = JSON.parse(line) as [string, object];
  // Lines may come together, what happens to the real shell does not.
  setImmediate(() => follow(name, payload));
});
