/*
 * Provides a Vite plugin that collects the licences of bundled packages while the bundle is
 * generated. It traces modules and assets back to their package folders, describes each folder
 * once and emits the result as one more asset.
 */
import { existsSync, globSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Plugin } from 'vite';

const root = join(import.meta.dirname, '..');

/** Writes the licences of all packages that were built into the program to a file beside it. */
export const writeLicences = (fileName: string): Plugin => ({
  name: 'write-licences',
  generateBundle(_options, bundle) {
    const files = Object.values(bundle).flatMap((output) =>
      output.type === 'chunk'
        ? Object.keys(output.modules)
        : // Fonts and pictures, with paths from the project's folder.
          output.originalFileNames.map((name) => join(root, name)),
    );
    // Files of the project itself have no package folder and drop out; the set merges the many
    // files of one package.
    const folders = new Set(files.flatMap((file) => packageFolderOf(file) ?? []));
    const source = [...folders].sort().map(describe).join('\n\n');
    this.emitFile({ type: 'asset', fileName, source: `${source}\n` });
  },
});

function packageFolderOf(file: string) {
  if (!file.includes('node_modules')) return undefined;
  // Climbs to the nearest package.json with a version. A nested one that holds just a module type,
  // say, is passed over.
  for (let folder = dirname(file); folder.includes('node_modules'); folder = dirname(folder)) {
    const manifest = join(folder, 'package.json');
    if (existsSync(manifest) && JSON.parse(readFileSync(manifest, 'utf8')).version) return folder;
  }
  return undefined;
}

function describe(folder: string) {
  const { name, version, license } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
  // Takes the first matching file. Without one, the text falls back to the licence named in
  // package.json.
  const [file] = globSync('{LICENSE,LICENCE,license}*', { cwd: folder });
  const text = file ? readFileSync(join(folder, file), 'utf8').trim() : `Licence: ${license}`;
  return `${name} ${version}\n\n${text}`;
}
