/*
 * Finds the folders that an application asks for: its own, its resources and the user's. They are
 * derived from the started script, the platform and the environment, and only the search for
 * package.json reads the disk.
 */
import { existsSync, readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';

interface Package {
  name?: string;
  productName?: string;
  version?: string;
}

/** The application's folder: the first one above the started script that has a package.json. */
export function findApplication() {
  const script = resolve(process.argv[1] ?? '.');
  for (let folder = dirname(script); ; folder = dirname(folder)) {
    const file = join(folder, 'package.json');
    if (existsSync(file)) {
      return { folder, package: JSON.parse(readFileSync(file, 'utf8')) as Package };
    }
    // The top folder is its own parent, which ends the loop after that folder has been searched
    // too. The script's folder then serves, with an empty package.
    if (folder === dirname(folder)) return { folder: dirname(script), package: {} as Package };
  }
}

/**
 * The resources folder of an installed application. One that runs from its sources has none.
 */
export function findResources(applicationFolder: string) {
  const resources = dirname(applicationFolder);
  // Both names must fit: `/opt/x/resources/app` gives `/opt/x/resources`, but `/opt/x/app` gives
  // undefined.
  return applicationFolder === join(resources, 'app') && basename(resources) === 'resources'
    ? resources
    : undefined;
}

export function pathsOf(applicationName: string): Record<string, string> {
  const home = homedir();
  const appData = {
    darwin: join(home, 'Library/Application Support'),
    win32: process.env.APPDATA ?? join(home, 'AppData/Roaming'),
  } as Partial<Record<NodeJS.Platform, string>>;
  // `XDG_CONFIG_HOME` counts only on platforms that the table above doesn't list.
  const data = appData[process.platform] ?? process.env.XDG_CONFIG_HOME ?? join(home, '.config');
  return {
    home,
    appData: data,
    userData: join(data, applicationName),
    temp: tmpdir(),
    exe: process.execPath,
    desktop: join(home, 'Desktop'),
    documents: join(home, 'Documents'),
    downloads: join(home, 'Downloads'),
  };
}
