import { realpath } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { Router } from 'express';

/** The media of the library. Its database, projects and accounts lie beside these folders. */
const SERVED_FOLDERS = ['images', 'videos', 'audios', 'assets'];

export function libraryFileRoutes({ libraryDir }: { libraryDir: string }) {
  const routes = Router();
  routes.use((_request, response, next) => {
    response.set({
      'Cross-Origin-Resource-Policy': 'cross-origin',
      // Opened by itself, an SVG image would run its scripts with the rights of our own page.
      'Content-Security-Policy': 'sandbox',
    });
    next();
  });
  routes.get('/:folder/*path', async (request, response, next) => {
    const { folder, path } = request.params;
    const found =
      SERVED_FOLDERS.includes(folder) && (await findFile(join(libraryDir, folder), path));
    if (found) response.sendFile(found.path, { root: found.root });
    else next();
  });
  routes.use((_request, response) => {
    response.status(404).type('text').send('Not Found');
  });
  return routes;
}

/** Follows links first, so that none leads out of the folder. */
async function findFile(folder: string, names: string[]) {
  try {
    const root = await realpath(folder);
    const path = relative(root, await realpath(join(root, ...names)));
    return path.split(sep)[0] === '..' ? undefined : { root, path };
  } catch {
    return undefined;
  }
}
