/*
 * Lets the page start an xAI sign-in, read its status, choose between the account and an API key,
 * and disconnect. The status route tests a connected account by asking for its usage, so it can
 * report a connection that no longer works. A chosen mode is checked against the current
 * connection or key before it is set.
 */
import { Router } from 'express';
import { Failure } from '../../shared/failure.ts';
import { sentenceOf } from '../../shared/failure-text.ts';
import type { XaiCredentialMode, XaiSignInStatus } from '../../shared/provider-keys.ts';
import type { AppLocals } from '../app-locals.ts';
import {
  disconnectXaiOAuth,
  getXaiOAuthCredential,
  getXaiOAuthStatus,
  getXaiOAuthUsage,
  setXaiAuthMode,
  startXaiOAuthLogin,
} from '../services/xai-oauth/index.ts';

/** Routes for signing in with an xAI account instead of an API key. */
export function xaiOAuthRoutes(settings: AppLocals) {
  const routes = Router();
  routes.post('/start', async (_request, response) => {
    response.json(await startXaiOAuthLogin());
  });
  routes.get('/status', async (_request, response) => {
    response.json(await describeAccount());
  });
  routes.post('/select', ({ body }, response) => {
    setXaiAuthMode(readMode(body?.mode, settings));
    response.json({ success: true, ...getXaiOAuthStatus() });
  });
  routes.post('/disconnect', (_request, response) => {
    disconnectXaiOAuth();
    response.json({ success: true });
  });
  return routes;
}

async function describeAccount(): Promise<XaiSignInStatus> {
  const status = getXaiOAuthStatus();
  if (!status.connected) return status;
  try {
    const usage = await getXaiOAuthUsage(await getXaiOAuthCredential());
    // The status is read again because it may have changed during the two awaits.
    return { ...getXaiOAuthStatus(), usage };
  } catch (error) {
    // Only a refusal says that the account is no longer connected. A failed connection or a server
    // error doesn't.
    if (!isRefusal(error as Failure)) return status;
    return { ...status, connected: false, loginStatus: 'error', error: sentenceOf(error) };
  }
}

/**
 * An error without a status counts as 0 and is no refusal. 401 is one, but 429 only means too many
 * requests.
 */
const isRefusal = ({ statusCode = 0 }: Failure) =>
  statusCode >= 400 && statusCode < 500 && statusCode !== 429;

/**
 * Returns the mode only if it can be used now. Otherwise it throws with status 400, before
 * setXaiAuthMode is called.
 */
function readMode(mode: unknown, { XAI_API_KEY }: AppLocals): XaiCredentialMode {
  const refuse = (message: string) => new Failure(message, { statusCode: 400 });
  if (mode === 'oauth') {
    if (getXaiOAuthStatus().connected) return mode;
    throw refuse('Connect SuperGrok first.');
  }
  if (mode === 'api-key') {
    if (XAI_API_KEY) return mode;
    throw refuse('Add and validate an xAI API key first.');
  }
  throw refuse('Unknown xAI authentication mode.');
}
