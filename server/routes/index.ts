/*
 * Builds the ordered list of path prefixes and routers for the application's pages. The media
 * folders and the node sanitizer are made once from the library folder and handed to the routers
 * that need them. The assistant and the built page are in the list only if the caller provides
 * them, and the assistant's code is loaded by its first request.
 */
import { join } from 'node:path';
import { Router } from 'express';
import type { AppLocals } from '../app-locals.ts';
import type { GenerationJobs } from '../db/generation-jobs.ts';
import type { ExecuteMcpBackendTool } from '../mcp/tools/index.ts';
import type { NewAgent } from '../new-agent/index.ts';
import type { GenerationService } from '../services/generation/index.ts';
import { mediaFoldersOf } from '../services/library/library-dir.ts';
import { createWorkflowNodeSanitizer } from '../services/library/workflow-node-sanitizer.ts';
import { apiKeysRoutes } from './api-keys.ts';
import { assetRoutes } from './assets.ts';
import { blueprintRoutes } from './blueprints.ts';
import { freezeFrameRoutes } from './freeze-frame.ts';
import { generationRoutes } from './generation.ts';
import { libraryAssetRoutes } from './library-assets.ts';
import { libraryFileRoutes } from './library-files.ts';
import { linkRoutes } from './links.ts';
import { managedPromptRoutes } from './managed-prompts.ts';
import { pageRoutes } from './page.ts';
import { projectDocumentRoutes } from './project-documents.ts';
import { promptRoutes } from './prompts.ts';
import { trimRoutes } from './trim.ts';
import { videoInputRoutes } from './video-inputs.ts';
import { workflowRoutes } from './workflows.ts';
import { xaiOAuthRoutes } from './xai-oauth.ts';

/**
 * What the backend provides for its routes. `routeTable` makes no use of `generationJobs` and
 * `openMcpTools`; they match the parameters of `internalRoutes`.
 */
export interface RouteParts {
  libraryDir: string;
  generationJobs: GenerationJobs;
  generations: GenerationService;
  appLocals: AppLocals;
  /**
   * A function instead of the agent itself, so that opening it can wait for the first request.
   * Without it, the table has no `/api/new-agent`.
   */
  openNewAgent?: () => Promise<NewAgent>;
  openMcpTools?: () => Promise<ExecuteMcpBackendTool>;
  /** The folder of the built page, when the backend serves it to a browser. */
  pageDir?: string;
}

/** All routes that the application's own pages may call. The first match answers. */
export function routeTable({
  libraryDir,
  pageDir,
  generations,
  appLocals,
  openNewAgent,
}: RouteParts): [path: string, routes: Router][] {
  const folders = mediaFoldersOf(libraryDir);
  // Shared by workflows and blueprints, so that the nodes of both are treated alike.
  const sanitizeNodes = createWorkflowNodeSanitizer(folders);
  const workflowsDir = join(libraryDir, 'workflows');
  const blueprintsDir = join(libraryDir, 'blueprints');
  // The order counts, as several routers share a prefix: a request for `/api/workflows/a` first
  // passes the generation routes at `/api` and the document routes, and goes on because neither
  // has a match. `/library` answers 404 for what it doesn't know, so no later entry can add paths
  // below it. The page stands last because `/` matches any path.
  return [
    ['/library', libraryFileRoutes({ libraryDir })],
    ['/api', generationRoutes(generations, appLocals)],
    ['/api/keys', apiKeysRoutes(appLocals)],
    ['/api/xai/oauth', xaiOAuthRoutes(appLocals)],
    ['/api/library', libraryAssetRoutes(folders, appLocals)],
    ['/api/workflows', projectDocumentRoutes(libraryDir)],
    ['/api/workflows', workflowRoutes({ workflowsDir, sanitizeNodes })],
    ['/api/blueprints', blueprintRoutes({ blueprintsDir, sanitizeNodes })],
    ['/api/assets', assetRoutes(folders)],
    ['/api', promptRoutes()],
    ['/api/agent', managedPromptRoutes()],
    ['/api/freeze-frame', freezeFrameRoutes(folders)],
    ['/api/links', linkRoutes(folders)],
    ['/api/trim-video', trimRoutes('video', folders.videosDir)],
    ['/api/trim-audio', trimRoutes('audio', folders.audiosDir)],
    ['/api/video-inputs', videoInputRoutes()],
    ...(openNewAgent
      ? [['/api/new-agent', loadRoutesWhenUsed(openNewAgent)] satisfies [string, Router]]
      : []),
    ...(pageDir ? [['/', pageRoutes(pageDir)] satisfies [string, Router]] : []),
  ];
}

/** Loads the assistant's routes with the first request for them. */
function loadRoutesWhenUsed(openNewAgent: () => Promise<NewAgent>) {
  // Holds the promise and not the router, so that requests which arrive during the loading wait
  // for the same one and the agent is opened once.
  let loaded: Promise<Router> | undefined;
  const load = async () => {
    const { newAgentRoutes } = await import('./new-agent.ts');
    return newAgentRoutes(await openNewAgent());
  };
  // The router gets `next` too, so a path that the assistant doesn't know goes on to the rest of
  // the table.
  return Router().use(async (request, response, next) => {
    // Nothing is awaited before this assignment, so a second request can't start a load of its
    // own.
    loaded ??= load();
    (await loaded)(request, response, next);
  });
}
