/*
 * Passes requests about provider keys and the xAI sign-in on to routes of the backend and returns
 * what it answers. Nothing is checked or kept here, and an error from `callBackend` goes to the
 * caller unchanged.
 */
import type { RequestName } from '../../shared/contracts/index.ts';
import type { Answer, Handlers } from '../../shared/ipc-contracts.ts';
import type { BackendCalls } from './backend-calls.ts';

/** The handlers for provider keys and the xAI sign-in, which the backend stores. */
export function createKeyHandlers({ callBackend }: Pick<BackendCalls, 'callBackend'>) {
  // `_name` has no effect at run time and only selects the `Answer` type. The cast is unchecked,
  // so a name with the wrong path would still compile.
  const get = async <Name extends RequestName>(_name: Name, path: string) =>
    (await callBackend(path)) as Answer<Name>;
  const post = async <Name extends RequestName>(_name: Name, path: string, body?: object) =>
    (await callBackend(path, { method: 'POST', body })) as Answer<Name>;

  // `provider-balance` encodes its ID, so that `a/b` becomes `a%2Fb` and stays one segment of the
  // path.
  return {
    'validate-keys': (keys) => post('validate-keys', '/api/keys/validate', keys),
    'save-keys': (keys) => post('save-keys', '/api/keys/save', keys),
    'key-status': () => get('key-status', '/api/keys/status'),
    'delete-keys': (provider) => post('delete-keys', '/api/keys/delete', provider),
    'kie-balance': () => get('kie-balance', '/api/keys/balance/kie'),
    'provider-balance': ({ providerId }) =>
      get('provider-balance', `/api/keys/balance/${encodeURIComponent(providerId)}`),
    'xai-sign-in-start': () => post('xai-sign-in-start', '/api/xai/oauth/start'),
    'xai-sign-in-status': () => get('xai-sign-in-status', '/api/xai/oauth/status'),
    'xai-mode': (mode) => post('xai-mode', '/api/xai/oauth/select', mode),
    'xai-disconnect': () => post('xai-disconnect', '/api/xai/oauth/disconnect'),
  } satisfies Partial<Handlers>;
}
