/*
 * Guards the structure of the project by reading its source text with regular expressions, without
 * loading the modules it judges. Two tables give the allowed directions: KNOWN between top
 * folders, FLOORS between the subfolders of one folder. Further tests look for import circles,
 * costly CSS selectors, extra dependencies and browser storage without a declared owner. Most
 * gather the offenders in a list and compare it with an empty one, so a failure names the files.
 * Paths are relative, so the tests must run from the project's folder.
 */
import { globSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { STORED_ENTRIES } from '../src/backend/kept-for-account.ts';

/** Which other folders the modules of a folder may import. */
const KNOWN: Record<string, readonly string[]> = {
  shared: [],
  server: ['shared'],
  shell: ['shared', 'server'],
  // The page reaches the shell and the backend only through the page bridge.
  src: ['shared'],
  // The stand-ins may know only what the real services know.
  sandbox: ['shared'],
};

/** The subfolders of a folder in their order: each may import only from those before it. */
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
  'src/canvas': [
    'surface',
    'activity',
    'view',
    'focus',
    'uploads',
    'blueprints',
    'gestures',
    'download',
    'clipboard',
    'notices',
    'actions',
    'keyboard',
    'references',
    'menus',
    'edges',
    'controls',
    'cards',
    'selection',
  ],
  'src/editor': ['model', 'crop', 'doodle', 'render', 'adjust', 'ai', 'window'],
  'src/assistant': ['trace', 'run', 'chat', 'composer', 'panel'],
  'src/onboarding': ['coachmark', 'progress', 'offers', 'lesson'],
  shared: [
    'agent',
    'analytics',
    'catalog',
    'mcp',
    'contracts',
    'models',
    'services',
    'managed-media',
  ],
  sandbox: ['desktop', 'http', 'cloud', 'gateway', 'providers'],
  server: ['utils', 'db', 'services', 'new-agent', 'mcp', 'ipc', 'routes'],
};

/**
 * Finds `from './a.ts'`, `import './a.ts'` and `import('./a.ts')`, type imports included. Packages
 * don't match, as the path must start with a dot, and neither do paths in double quotes.
 */
const IMPORT = /\b(?:from|import)\s*\(?\s*'(\.{1,2}\/[^']+)'/g;
/**
 * Resolves each path against the importing file: '../../shared/b.ts' in 'src/ui/a.ts' becomes
 * 'shared/b.ts', whose first part is the top folder.
 */
const importsOf = (file: string) =>
  [...readFileSync(file, 'utf8').matchAll(IMPORT)].map(([, path]) => join(dirname(file), path!));

test.each(Object.keys(KNOWN))('%s/ imports only what it may know', (folder) => {
  // For "shell" this leaves src and sandbox. Imports from folders outside KNOWN are not judged
  // here.
  const strangers = Object.keys(KNOWN).filter(
    (other) => other !== folder && !KNOWN[folder]!.includes(other),
  );
  const files = globSync(`${folder}/**/*.{ts,tsx}`);
  // Without a minimum, a pattern that matches nothing would let the test pass.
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
    /** The subfolder of a file, or undefined for a file directly in the folder. */
    const roomOf = (file: string) => {
      // With the folder "src", 'src/ui/a.ts' gives the room "ui", while 'src/main.ts' has no
      // second part and so no room.
      const [room, isInside] = file.slice(folder.length + 1).split('/');
      return file.startsWith(`${folder}/`) && isInside ? room : undefined;
    };
    // Tests and testing helpers may import from any room, so they are left out.
    const isTest = (file: string) => /\.test\.|\/testing[./]/.test(file);
    const files = globSync(`${folder}/**/*.{ts,tsx}`).filter(
      (file) => roomOf(file) && !isTest(file),
    );
    // A new subfolder must first get its place in FLOORS.
    expect(files.filter((file) => !floors.includes(roomOf(file)!))).toEqual([]);
    // In src, "ui" has index 2 and "session" 3, so ui may not import session, but the reverse is
    // fine. A path outside the folder, or directly in it, gets -1 and passes.
    const wrong = files.flatMap((file) =>
      importsOf(file)
        .filter((path) => floors.indexOf(roomOf(path) ?? '') > floors.indexOf(roomOf(file)!))
        .map((path) => `${file} imports ${path}`),
    );
    expect(wrong).toEqual([]);
  },
);

/** The imports that run the other file, unlike those of types or those that wait until they are needed. */
const RUNNING_IMPORT = /^(?:import|export) (?!type )(?:[^;']* from )?'(\.{1,2}\/[^']+)'/gm;

test('no files import each other in a circle', () => {
  const circles: string[] = [];
  const visited = new Set<string>();
  // Walks the imports depth first; `importers` is the chain of files that led here. With the chain
  // a, b, c and the file b again, it records "b → c → b".
  const visit = (file: string, importers: readonly string[]) => {
    const start = importers.indexOf(file);
    if (start >= 0) circles.push([...importers.slice(start), file].join(' → '));
    // Must follow the circle check: a file that closes a circle has already been visited, and
    // would otherwise go unreported.
    if (visited.has(file)) return;
    visited.add(file);
    for (const [, path] of readFileSync(file, 'utf8').matchAll(RUNNING_IMPORT)) {
      if (/\.tsx?$/.test(path!)) visit(join(dirname(file), path!), [...importers, file]);
    }
  };
  for (const folder of [...Object.keys(KNOWN), 'tests', 'scripts']) {
    for (const file of globSync(`${folder}/**/*.{ts,tsx}`)) visit(file, []);
  }
  expect(visited.size).toBeGreaterThan(1000);
  expect(circles).toEqual([]);
});

test('no style makes every change of the page restyle its surroundings', () => {
  // Cards are added and removed all the time, and with such a selector each change restyles all the
  // others.
  const siblings = /[+~]\s*\*|\*\s*[+~]/;
  const wrong = globSync('src/**/*.css').filter((file) =>
    siblings.test(readFileSync(file, 'utf8').replace(/\/\*.*?\*\/|\([^()]*\)/gs, '')),
  );
  expect(wrong).toEqual([]);
});

test('only packages that an installed application can’t have built in are dependencies', () => {
  // The others would be packed a second time.
  const { dependencies } = JSON.parse(readFileSync('package.json', 'utf8'));
  // The exact list makes a new dependency fail until it is added here on purpose.
  expect(Object.keys(dependencies)).toEqual(['sharp']);
});

const pageFiles = globSync('src/**/*.{ts,tsx}').filter((file) => !/\.test\.tsx?$/.test(file));

test('every store says whether it belongs to the account or to the window', () => {
  expect(pageFiles.length).toBeGreaterThan(100);
  // Looks for files that import `create` from zustand directly. Only kept-for-account.ts may do
  // so, so any other store has to be made some other way.
  const silent = pageFiles.filter((file) =>
    /import \{[^}]*\bcreate\b[^}]*\} from 'zustand'/.test(readFileSync(file, 'utf8')),
  );
  expect(silent).toEqual(['src/backend/kept-for-account.ts']);
});

test('every stored entry says to whom it belongs', () => {
  // Collects quoted names that look like storage keys from files that mention storage. In a
  // template the match stops at the first placeholder, so `morlavex-tab:${id}` would give
  // "morlavex-tab:".
  const keys = pageFiles
    .filter((file) => /\b(?:localStorage|storage)\b/i.test(readFileSync(file, 'utf8')))
    .flatMap((file) => [
      ...readFileSync(file, 'utf8').matchAll(
        /['`](morlavex[.-][\w.-]+:?|api(?:Keys|Providers)_\w+)/g,
      ),
    ])
    .map(([, key]) => key!);
  expect(keys.length).toBeGreaterThan(15);
  const known = Object.keys(STORED_ENTRIES);
  // A key needs only to start with a name in STORED_ENTRIES, which leaves room for keys that end
  // in an id.
  expect(keys.filter((key) => !known.some((start) => key.startsWith(start)))).toEqual([]);
});
