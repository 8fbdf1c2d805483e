import { withoutTrailingSlashes } from '../../shared/without-trailing-slashes.ts';

/**
 * The address of the account service: the given one, else the one from the environment; empty when
 * there is none.
 */
export const cloudBaseUrl = (given?: string) =>
  [given, process.env.APP_BACKEND_BASE_URL, process.env.APP_CLOUD_BASE_URL]
    .map(withoutTrailingSlashes)
    .find(Boolean) ?? '';
