import type { Router } from 'express';
import type { AppLocals } from '../app-locals.ts';
import type { GenerationJobs } from '../db/generation-jobs.ts';
import { libraryFileRoutes } from './library-files.ts';
import { pageRoutes } from './page.ts';

export interface RouteParts {
  libraryDir: string;
  generationJobs: GenerationJobs;
  appLocals: AppLocals;
  /** Folder of the built page, when the backend serves it to a browser. */
  pageDir?: string;
}

/** Every route that the application's own pages may call. The first one that matches answers. */
export function routeTable({ libraryDir, pageDir }: RouteParts): [path: string, routes: Router][] {
  return [
    ['/library', libraryFileRoutes({ libraryDir })],
    ...(pageDir ? [['/', pageRoutes(pageDir)] satisfies [string, Router]] : []),
  ];
}
