import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

/** The path of an installed program, if it lies in one of the folders for programs. */
export const findProgram = (name: string) =>
  (process.env.PATH ?? '')
    .split(delimiter)
    .filter(Boolean)
    .map((folder) => join(folder, process.platform === 'win32' ? `${name}.exe` : name))
    .find((path) => existsSync(path));

const WINDOWS_PACKAGES = { ffmpeg: 'Gyan.FFmpeg', 'yt-dlp': 'yt-dlp.yt-dlp' };

/** Tells people how to install a program that is missing. */
export function installAdvice(name: keyof typeof WINDOWS_PACKAGES, platform = process.platform) {
  if (platform === 'darwin') return `This brings it: brew install ${name} (see brew.sh)`;
  return platform === 'win32'
    ? `This brings it: winget install ${WINDOWS_PACKAGES[name]}`
    : `This brings it: sudo apt install ${name}`;
}
