import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { app } from 'electron';

// An icon starts the application without the settings and the program folders that a terminal has.
// Import this module first, since other modules read the environment while they load.
if (app.isPackaged) process.loadEnvFile(join(app.getAppPath(), '.env.production'));
process.env.PATH = withUsualFolders(process.env.PATH);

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
