import express, { Router } from 'express';

/**
 * Serves the built page to a browser. All paths return the same page, whose script reads the path.
 */
export function pageRoutes(pageDir: string) {
  const routes = Router();
  routes.use(express.static(pageDir));
  routes.get('/{*path}', (_request, response) => {
    response.sendFile('index.html', { root: pageDir });
  });
  return routes;
}
