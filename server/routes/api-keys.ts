/*
 * Lets a page check, save and delete provider keys, and read their status and an account's
 * balance. The POST routes first bring their body into one shape, so their handlers only have to
 * test for missing values. The work itself is done by one key service, which all routes share.
 */
import { Router } from 'express';
import { Failure } from '../../shared/failure.ts';
import { isObject, lowerCaseOf } from '../../shared/fields.ts';
import { CREDITS } from '../../shared/provider-keys.ts';
import type { AppLocals } from '../app-locals.ts';
import { GENERATION_PROVIDERS } from '../services/generation/provider-table.ts';
import { createProviderKeys } from '../services/providers/provider-keys.ts';
import { loggingFailures } from './logged-failures.ts';

/** Routes that check, save and delete the user's provider keys. No route returns a key. */
export function apiKeysRoutes(settings: AppLocals) {
  const providerKeys = createProviderKeys(GENERATION_PROVIDERS, settings);
  const routes = Router();

  routes.post('/validate', async ({ body }, response) => {
    const { providerId, keys } = readBody(body);
    // Missing input is answered with the normal status and `valid: false`, so a caller has to read
    // the body. An unknown provider gets the same shape with status 400.
    if (!providerId || !keys) {
      response.json({ valid: false, error: 'Missing providerId or keys' });
      return;
    }
    const provider = GENERATION_PROVIDERS.find(({ id }) => id === providerId);
    if (provider) response.json(await providerKeys.check(provider, keys));
    else response.status(400).json({ valid: false, error: `Unknown provider: ${providerId}` });
  });

  routes.post(
    '/save',
    loggingFailures(
      '[API Keys] Save error:',
      ({ body }, response) => {
        const { providerId, keys, activate } = readBody(body);
        // An empty `keys` object passes this test; only a missing one or a value that is no object
        // is refused here.
        if (!providerId || !keys) throw refusal('Missing providerId or keys');
        providerKeys.save(providerKeys.find(providerId), keys, { activate });
        response.json({ success: true });
      },
      { ownStatus: true },
    ),
  );

  routes.get('/status', (_request, response) => {
    response.json(providerKeys.status());
  });

  routes.post(
    '/delete',
    loggingFailures(
      '[API Keys] Delete error:',
      ({ body }, response) => {
        const { providerId } = readBody(body);
        if (!providerId) throw refusal('Missing providerId');
        providerKeys.delete(providerId);
        response.json({ success: true });
      },
      { ownStatus: true },
    ),
  );

  routes.get(
    '/balance/:providerId',
    loggingFailures<{ providerId: string }>(
      '[API Keys] Balance fetch error:',
      async ({ params: { providerId } }, response) => {
        const balance = await providerKeys.readBalance(providerId);
        const { amount, currency } = balance;
        // An amount in credits is repeated at the top level: 120 credits give `credits: 120`
        // beside the balance. For any other currency the field is left out.
        response.json({ balance, ...(currency === CREDITS && { credits: amount }) });
      },
      { ownStatus: true },
    ),
  );
  return routes;
}

const refusal = (message: string) => new Failure(message, { statusCode: 400 });

/**
 * A body that is no object reads as an empty one and so ends as missing input. Only a literal
 * false turns `activate` off; leaving it out or sending null means true.
 */
function readBody(body: unknown) {
  const { providerId, keys, activate } = isObject(body) ? body : {};
  return {
    providerId: normalizeProviderId(providerId),
    keys: isObject(keys) ? keys : undefined,
    activate: activate !== false,
  };
}

/**
 * Both spellings, 'x.ai' and 'xai', have to lead to the same provider. Other ids stay as
 * `lowerCaseOf` returns them.
 */
function normalizeProviderId(value: unknown) {
  const id = lowerCaseOf(value);
  return id === 'x.ai' ? 'xai' : id;
}
