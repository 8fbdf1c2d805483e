import { join } from 'node:path';
import type { Router } from 'express';
import type { AppLocals } from '../app-locals.ts';
import type { GenerationJobs } from '../db/generation-jobs.ts';
import type { GenerationService } from '../services/generation/index.ts';
import { createWorkflowNodeSanitizer } from '../services/workflow-node-sanitizer.ts';
import { mediaFoldersOf } from '../utils/library-dir.ts';
import { apiKeysRoutes } from './api-keys.ts';
import { assetRoutes } from './assets.ts';
import { blueprintRoutes } from './blueprints.ts';
import { freezeFrameRoutes } from './freeze-frame.ts';
import { generationRoutes } from './generation.ts';
import { libraryAssetRoutes } from './library-assets.ts';
import { libraryFileRoutes } from './library-files.ts';
import { pageRoutes } from './page.ts';
import { trimVideoRoutes } from './trim-video.ts';
import { workflowRoutes } from './workflows.ts';
import { xaiOAuthRoutes } from './xai-oauth.ts';

export interface RouteParts {
  libraryDir: string;
  generationJobs: GenerationJobs;
  generations: GenerationService;
  appLocals: AppLocals;
  /** Folder of the built page, when the backend serves it to a browser. */
  pageDir?: string;
}

/** Every route that the application's own pages may call. The first one that matches answers. */
export function routeTable({
  libraryDir,
  pageDir,
  generations,
  appLocals,
}: RouteParts): [path: string, routes: Router][] {
  const folders = mediaFoldersOf(libraryDir);
  const sanitizeNodes = createWorkflowNodeSanitizer(folders);
  const workflowsDir = join(libraryDir, 'workflows');
  const blueprintsDir = join(libraryDir, 'blueprints');
  return [
    ['/library', libraryFileRoutes({ libraryDir })],
    ['/api', generationRoutes(generations, appLocals)],
    ['/api/keys', apiKeysRoutes(appLocals)],
    ['/api/xai/oauth', xaiOAuthRoutes(appLocals)],
    ['/api/library', libraryAssetRoutes(folders)],
    ['/api/workflows', workflowRoutes({ workflowsDir, sanitizeNodes })],
    ['/api/blueprints', blueprintRoutes({ blueprintsDir, sanitizeNodes })],
    ['/api/assets', assetRoutes(folders)],
    ['/api/freeze-frame', freezeFrameRoutes(folders)],
    ['/api/trim-video', trimVideoRoutes(folders)],
    ...(pageDir ? [['/', pageRoutes(pageDir)] satisfies [string, Router]] : []),
  ];
}
