import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import express, { type RequestHandler, Router } from 'express';
import { SETTINGS_ELEMENT } from '../../shared/page-bridge.ts';
import { readPageSettings } from '../utils/page-settings.ts';

/**
 * Serves the built page to a browser. All paths return the same page, whose script reads the path. Only a
 * missing script is missing: a page of an older build would run this page as a script.
 */
export function pageRoutes(pageDir: string) {
  const routes = Router();
  const settings = settingsElement();
  routes.use((_request, response, next) => {
    // Another page could show this one invisibly, and lead the person's clicks to its buttons.
    response.set('Content-Security-Policy', "frame-ancestors 'none'");
    next();
  });
  const sendStartPage: RequestHandler = async (_request, response) => {
    const startPage = await readFile(join(pageDir, 'index.html'), 'utf8');
    const page = startPage.replace('<head>', `<head>${settings}`);
    response.set('Cache-Control', 'no-cache').send(page);
  };
  routes.get(['/', '/index.html'], sendStartPage);
  routes.use(express.static(pageDir, { index: false }));
  routes.use('/assets', (_request, response) => void response.sendStatus(404));
  routes.get('/{*path}', sendStartPage);
  return routes;
}

/** Without an account service in the environment, the settings with which the page was built stay. */
function settingsElement() {
  const settings = readPageSettings({ returnScheme: 'morlavex', hasDevelopmentAccount: false });
  if (!settings.cloudBaseUrl) return '';
  const content = encodeURIComponent(JSON.stringify(settings));
  return `<meta name="${SETTINGS_ELEMENT}" content="${content}">`;
}
