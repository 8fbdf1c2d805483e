import { existsSync, readFileSync } from 'node:fs';
import { isAbsolute, join, posix, win32 } from 'node:path';

/** The user's home folder and environment, where browsers keep their data. */
export interface Home {
  homeDir: string;
  env: NodeJS.ProcessEnv;
  platform: NodeJS.Platform;
}

export const roamingFolder = ({ homeDir, env }: Home) =>
  env.APPDATA || join(homeDir, 'AppData/Roaming');

const rootsOf = {
  zen: (home: Home) => [
    join(roamingFolder(home), 'zen'),
    join(roamingFolder(home), 'Zen'),
    join(home.homeDir, 'Library/Application Support/zen'),
    join(home.homeDir, '.zen'),
  ],
  firefox: (home: Home) => [
    join(roamingFolder(home), 'Mozilla/Firefox'),
    join(home.homeDir, 'Library/Application Support/Firefox'),
    join(home.homeDir, '.mozilla/firefox'),
  ],
};

/** The profile folder of Firefox or Zen that contains the user's cookies. */
export function findMozillaCookieProfile(kind: keyof typeof rootsOf, home: Home) {
  return rootsOf[kind](home)
    .flatMap((root) => candidatesIn(root))
    .find((folder) => existsSync(join(folder, 'cookies.sqlite')));
}

function candidatesIn(root: string) {
  const sections = readProfiles(join(root, 'profiles.ini'));
  const profiles = sections.filter(({ name }) => name.startsWith('Profile'));
  const paths = [
    ...sections.filter(({ name }) => name.startsWith('Install')).map(({ keys }) => keys.Default),
    ...profiles.filter(({ keys }) => keys.Default === '1').map(({ keys }) => keys.Path),
    ...profiles.map(({ keys }) => keys.Path),
  ];
  const isWhole = (path: string) =>
    isAbsolute(path) || posix.isAbsolute(path) || win32.isAbsolute(path);
  return paths.flatMap((path) => (path ? [isWhole(path) ? path : join(root, path)] : []));
}

interface Section {
  name: string;
  keys: Record<string, string>;
}

function readProfiles(file: string): Section[] {
  let text = '';
  try {
    text = readFileSync(file, 'utf8');
  } catch {
    return [];
  }
  const sections: Section[] = [];
  for (const line of text.split('\n').map((line) => line.trim())) {
    const [, name] = /^\[(.*)\]$/.exec(line) ?? [];
    const at = line.indexOf('=');
    const keys = sections.at(-1)?.keys;
    if (name !== undefined) sections.push({ name, keys: {} });
    else if (keys && at >= 0 && !/^[#;]/.test(line)) {
      keys[line.slice(0, at).trim()] = line.slice(at + 1).trim();
    }
  }
  return sections;
}
