import express, { Router } from 'express';

/** The built page for a browser. Its own script reads the path, so every path opens it. */
export function pageRoutes(pageDir: string) {
  const routes = Router();
  routes.use(express.static(pageDir));
  routes.get('/{*path}', (_request, response) => {
    response.sendFile('index.html', { root: pageDir });
  });
  return routes;
}
