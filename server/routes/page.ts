import express, { Router } from 'express';

/**
 * Serves the built page to a browser. All paths return the same page, whose script reads the path. Only a
 * missing script is missing: a page of an older build would run this page as a script.
 */
export function pageRoutes(pageDir: string) {
  const routes = Router();
  routes.use((_request, response, next) => {
    // Another page could show this one invisibly, and lead the person's clicks to its buttons.
    response.set('Content-Security-Policy', "frame-ancestors 'none'");
    next();
  });
  routes.use(express.static(pageDir));
  routes.use('/assets', (_request, response) => void response.sendStatus(404));
  routes.get('/{*path}', (_request, response) => {
    response.sendFile('index.html', { root: pageDir });
  });
  return routes;
}
