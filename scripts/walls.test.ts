import { globSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';

/** What the modules of a folder may import beside their own. */
const KNOWN: Record<string, readonly string[]> = {
  shared: [],
  server: ['shared'],
  shell: ['shared', 'server'],
  // It reaches the shell and the backend only through the page bridge.
  src: ['shared'],
  // A stand-in knows only what the outside thing knows.
  sandbox: ['shared'],
};

/** The rooms of a folder from the ground up: each knows only those before it. */
const FLOORS: Record<string, readonly string[]> = {
  src: [
    'backend',
    'analytics',
    'ui',
    'session',
    'voice',
    'providers',
    'models',
    'document',
    'generation',
    'workflow',
    'queue',
    'links',
    'agents',
    'canvas',
    'editor',
    'assistant',
    'screens',
    'workspace',
    'onboarding',
  ],
  'src/document': ['results', 'inputs', 'places', 'stacks', 'changes', 'files', 'transactions'],
  server: ['utils', 'db', 'services', 'new-agent', 'mcp', 'ipc', 'routes'],
};

const IMPORT = /\b(?:from|import)\s*\(?\s*'(\.{1,2}\/[^']+)'/g;
const importsOf = (file: string) =>
  [...readFileSync(file, 'utf8').matchAll(IMPORT)].map(([, path]) => join(dirname(file), path!));

test.each(Object.keys(KNOWN))('%s/ imports only what it may know', (folder) => {
  const strangers = Object.keys(KNOWN).filter(
    (other) => other !== folder && !KNOWN[folder]!.includes(other),
  );
  const files = globSync(`${folder}/**/*.{ts,tsx}`);
  expect(files.length).toBeGreaterThan(10);
  const wrong = files.flatMap((file) =>
    importsOf(file)
      .filter((path) => strangers.includes(path.split('/')[0]!))
      .map((path) => `${file} imports ${path}`),
  );
  expect(wrong).toEqual([]);
});

test.each(Object.entries(FLOORS))(
  'each room of %s/ knows only those below it',
  (folder, floors) => {
    /** Undefined for what stands in the folder itself and puts its rooms together. */
    const roomOf = (file: string) => {
      const [room, isInside] = file.slice(folder.length + 1).split('/');
      return file.startsWith(`${folder}/`) && isInside ? room : undefined;
    };
    const isTest = (file: string) => /\.test\.|\/testing[./]/.test(file);
    const files = globSync(`${folder}/**/*.{ts,tsx}`).filter(
      (file) => roomOf(file) && !isTest(file),
    );
    expect(files.filter((file) => !floors.includes(roomOf(file)!))).toEqual([]);
    const wrong = files.flatMap((file) =>
      importsOf(file)
        .filter((path) => floors.indexOf(roomOf(path) ?? '') > floors.indexOf(roomOf(file)!))
        .map((path) => `${file} imports ${path}`),
    );
    expect(wrong).toEqual([]);
  },
);

test('no style makes every change of the page restyle its surroundings', () => {
  // Cards come and go with every frame. Each would restyle all others that it is among.
  const siblings = /[+~]\s*\*|\*\s*[+~]/;
  const wrong = globSync('src/**/*.css').filter((file) =>
    siblings.test(readFileSync(file, 'utf8').replace(/\/\*.*?\*\/|\([^()]*\)/gs, '')),
  );
  expect(wrong).toEqual([]);
});
