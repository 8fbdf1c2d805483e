import { hash, randomBytes, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Failure, messageOf } from '../../../shared/failure.ts';
import type { XaiLoginStatus, XaiSignInStart } from '../../../shared/provider-keys.ts';
import { callbackPage } from './callback-page.ts';
import { discoverXaiEndpoints, xaiSettings } from './endpoints.ts';
import { requestTokens, tokensFrom, writeTokens } from './tokens.ts';

const SIGN_IN_LIMIT_MS = 300_000;
const SCOPE = 'openid profile email offline_access grok-cli:access api:access';

interface SignIn {
  status: XaiLoginStatus;
  error?: string;
  started: Promise<XaiSignInStart>;
  /** Aborted at the end of the sign-in, which stops its requests and closes its local server. */
  abort: AbortController;
}

let latest: SignIn | undefined;

/** The state of the latest sign-in; undefined when there is none. */
export const latestSignIn = (): Pick<SignIn, 'status' | 'error'> | undefined => latest;

/**
 * Starts a sign-in in the user's browser, or returns the one that is still open. xAI sends the
 * browser back to a local server, which runs only during the sign-in.
 */
export function startXaiOAuthLogin(): Promise<XaiSignInStart> {
  if (latest?.status === 'pending') return latest.started;
  const signIn: SignIn = {
    status: 'pending',
    abort: new AbortController(),
    started: Promise.resolve().then(() => begin(signIn)),
  };
  latest = signIn;
  signIn.started.catch(() => {
    signIn.abort.abort();
    if (latest === signIn) latest = undefined;
  });
  return signIn.started;
}

export function cancelSignIn() {
  if (latest) finish(latest, 'idle');
  latest = undefined;
}

function finish(signIn: SignIn, status: XaiLoginStatus, error?: string) {
  if (signIn.status !== 'pending') return;
  Object.assign(signIn, { status, error });
  signIn.abort.abort(new Failure(error ?? 'The sign-in with xAI has ended'));
}

async function begin(signIn: SignIn): Promise<XaiSignInStart> {
  const { signal } = signIn.abort;
  const clientId = xaiSettings.clientId();
  const [state, verifier] = [randomToken(), randomToken()];
  const endpoints = await discoverXaiEndpoints(signal);

  const exchange = async (query: URLSearchParams) => {
    const refusal = query.get('error_description') || query.get('error');
    if (refusal) throw new Failure(refusal);
    const code = query.get('code');
    if (!code) throw new Failure('xAI OAuth callback did not include a code');
    const form = {
      grant_type: 'authorization_code',
      client_id: clientId,
      code,
      redirect_uri: redirectUri,
      code_verifier: verifier,
    };
    const answer = await requestTokens(endpoints.token, form, signal);
    // The user may have cancelled meanwhile.
    signal.throwIfAborted();
    writeTokens(tokensFrom(answer, { activeMode: 'oauth' }));
  };
  const port = await listen(answerCallback(signIn, state, exchange), signal);
  const redirectUri = `http://127.0.0.1:${port}/callback`;

  const timer = setTimeout(() => finish(signIn, 'error', 'xAI login timed out'), SIGN_IN_LIMIT_MS);
  timer.unref();
  signal.addEventListener('abort', () => clearTimeout(timer));
  const address = new URL(endpoints.authorization);
  address.search = new URLSearchParams({
    response_type: 'code',
    client_id: clientId,
    redirect_uri: redirectUri,
    scope: SCOPE,
    code_challenge: hash('sha256', verifier, 'base64url'),
    code_challenge_method: 'S256',
    state,
    nonce: randomUUID(),
  }).toString();
  return { authUrl: address.href, status: 'pending' };
}

const randomToken = () => randomBytes(32).toString('base64url');

/** Starts the local server, which is closed by the signal. */
async function listen(answer: RequestListener, signal: AbortSignal) {
  const server = createServer(answer);
  server.listen({ port: xaiSettings.callbackPort(), host: '127.0.0.1', signal });
  await once(server, 'listening', { signal }).catch((cause) => {
    signal.throwIfAborted();
    throw new Failure(
      `xAI answers at port ${xaiSettings.callbackPort()} of this computer, which another program uses. Close that program and try again.`,
      { cause },
    );
  });
  return (server.address() as AddressInfo).port;
}

function answerCallback(
  signIn: SignIn,
  state: string,
  exchange: (query: URLSearchParams) => Promise<void>,
): RequestListener {
  // The result of the first call is kept, since a browser may ask twice, and a code can be used
  // only once.
  let outcome: Promise<string | undefined> | undefined;
  return async (request, response) => {
    response.setHeader('Connection', 'close');
    const [path, query] = (request.url ?? '').split('?');
    if (path !== '/callback') return response.writeHead(404).end();
    const answer = (isConnected: boolean) =>
      response
        .writeHead(isConnected ? 200 : 400, { 'Content-Type': 'text/html; charset=utf-8' })
        .end(callbackPage(isConnected));
    const fields = new URLSearchParams(query);
    // Any web page could open this address. Only xAI knows the `state` of this sign-in.
    if (fields.get('state') !== state) return answer(false);
    outcome ??= exchange(fields).then(() => undefined, messageOf);
    const failure = await outcome;
    answer(failure === undefined);
    finish(signIn, failure === undefined ? 'connected' : 'error', failure);
  };
}
