/*
 * Assembles the middleware chain, in which the order is the rule. Preflight requests are answered
 * first, then callers are checked, and only after that is a body parsed. The internal routes have
 * their own check, so they come before the general one. `answerFailure` is last, since Express
 * passes errors only to handlers that were added later.
 */
import express, { type ErrorRequestHandler } from 'express';
import { sentenceOf } from '../shared/failure-text.ts';
import { type AccessRules, answerPreflight, createAccess } from './access.ts';
import { type RouteParts, routeTable } from './routes/index.ts';
import { internalRoutes } from './routes/internal.ts';

// The limit is high because media are sent as data URLs inside JSON.
const BODY_LIMIT_MB = 100;

/** Builds the whole HTTP application. It doesn't listen yet. */
export function createApp(parts: RouteParts & AccessRules) {
  const { internalCallersOnly, ownCallersOnly } = createAccess(parts);
  const jsonBody = express.json({ limit: BODY_LIMIT_MB * 1024 * 1024 });
  const app = express();
  app.disable('x-powered-by');
  app.use(answerPreflight);
  app.use('/api/internal', internalCallersOnly, jsonBody, internalRoutes(parts));
  app.use(ownCallersOnly, jsonBody);
  for (const [path, routes] of routeTable(parts)) app.use(path, routes);
  app.use(answerFailure);
  return app;
}

const answerFailure: ErrorRequestHandler = (error, request, response, next) => {
  if (response.headersSent) return next(error);
  // Without a numeric code this is NaN, which fails both comparisons and gives 500.
  const given = Number(error?.statusCode);
  const status = given >= 400 && given < 600 ? given : 500;
  if (status === 500) console.error(`${request.method} ${request.path} failed:`, error);
  const message =
    error?.type === 'entity.too.large'
      ? `The request is larger than ${BODY_LIMIT_MB} MB`
      : sentenceOf(error);
  response.status(status).json({ error: message });
};
