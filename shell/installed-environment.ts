import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { parseEnv } from 'node:util';
import { app } from 'electron';

/** Lists the variables that came from the package, and not from the person's environment. */
const PACKED = 'MORLAVEX_PACKED_SETTINGS';

// An icon starts the application without the settings and the program folders that a terminal has.
// Import this module first, since other modules read the environment while they load.
if (app.isPackaged) loadPackedSettings(join(app.getAppPath(), '.env.production'));
process.env.PATH = withUsualFolders(process.env.PATH);

function loadPackedSettings(file: string) {
  const { env } = process;
  // After an update the newer version is started with the settings of the older one.
  for (const name of env[PACKED]?.split(' ') ?? []) delete env[name];
  const packed = Object.entries(parseEnv(readFileSync(file, 'utf8')));
  const missing = packed.filter(([name]) => env[name] === undefined);
  Object.assign(env, Object.fromEntries(missing));
  env[PACKED] = missing.map(([name]) => name).join(' ');
}

/** Adds the folders where people's package managers put programs such as FFmpeg. */
function withUsualFolders(path = '') {
  const home = homedir();
  const { LOCALAPPDATA = join(home, 'AppData/Local'), ProgramData = 'C:\\ProgramData' } =
    process.env;
  const usual =
    process.platform === 'win32'
      ? [
          join(LOCALAPPDATA, 'Microsoft/WinGet/Links'),
          join(home, 'scoop/shims'),
          join(ProgramData, 'chocolatey/bin'),
        ]
      : [
          '/opt/homebrew/bin',
          '/usr/local/bin',
          '/opt/local/bin',
          '/usr/bin',
          '/bin',
          join(home, '.local/bin'),
        ];
  const known = path.split(delimiter).filter(Boolean);
  return [...known, ...usual.filter((folder) => !known.includes(folder))].join(delimiter);
}
