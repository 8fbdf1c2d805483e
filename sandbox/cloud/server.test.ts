/*
 * Runs real servers from `startCloud` and drives them over HTTP, partly through the Firebase
 * client library and partly through `request`. Each test gets a fresh data folder. `start` and
 * `client` push their clean-up onto the shared `ends` list, which `afterEach` works through before
 * it deletes the folder. Most account tests begin with `signUp`, whose ID token then goes into the
 * calls under test, while `fault` makes a chosen route misbehave.
 */
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { get } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { deleteApp, type FirebaseApp, initializeApp } from '@firebase/app';
import {
  connectAuthEmulator,
  createUserWithEmailAndPassword,
  initializeAuth,
  inMemoryPersistence,
  signInWithCustomToken,
  signInWithEmailAndPassword,
  signOut,
} from '@firebase/auth';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type CloudOptions, startCloud } from './server.ts';

let dataDir: string;
/**
 * Clean-up steps in the order in which their resources were opened. Anything a test opens outside
 * `start` and `client` needs its own entry here.
 */
let ends: (() => unknown)[];

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'sandbox-cloud-'));
  ends = [];
  // Keeps `console.info` output of the servers out of the test report.
  vi.spyOn(console, 'info').mockReturnValue();
});
afterEach(async () => {
  // The real clock returns before the servers close, since one test replaces `Date`.
  vi.useRealTimers();
  vi.restoreAllMocks();
  // Reverse order deletes a client before it closes the server that the client was made for. The
  // folder goes last, when the servers are closed.
  for (const end of ends.reverse()) await end();
  rmSync(dataDir, { recursive: true });
});

async function start(options: Partial<CloudOptions> = {}) {
  // `options` comes second, so a test can replace `dataDir`.
  const cloud = await startCloud({ dataDir, ...options });
  // The restart test also closes its first server itself, so `close` has to tolerate a second
  // call.
  ends.push(cloud.close);
  return cloud;
}
type Cloud = Awaited<ReturnType<typeof start>>;

/**
 * Firebase apps are registered by name in the whole process, so the counter is not reset between
 * tests and no two clients share a name.
 */
let clients = 0;
function client({ settings }: Cloud) {
  const app: FirebaseApp = initializeApp(
    { apiKey: settings.APP_SIGN_IN_API_KEY!, projectId: settings.APP_SIGN_IN_PROJECT_ID! },
    `client-${++clients}`,
  );
  ends.push(() => deleteApp(app));
  // Sign-ins live only in this client's memory, so a second client starts signed out.
  const auth = initializeAuth(app, { persistence: inMemoryPersistence });
  // Must happen before the first request. In emulator mode the library puts the Google host name
  // into the path, which is why the cloud's routes start with `/identitytoolkit.googleapis.com`
  // and `/securetoken.googleapis.com`.
  connectAuthEmulator(auth, settings.APP_SIGN_IN_SERVICE_URL!, { disableWarnings: true });
  return auth;
}

const EMAIL = 'ada@example.com';
const PASSWORD = 'analytical engine';

async function signUp(cloud: Cloud, email = EMAIL) {
  const { user } = await createUserWithEmailAndPassword(client(cloud), email, PASSWORD);
  return { user, idToken: await user.getIdToken() };
}

/** The fields of the answers that the tests read. */
interface Body {
  entitlement: { usage: { reve: { remainingOperations: number } } };
  managedProvider: { credentials: Record<'chat' | 'media' | 'reve', { apiKey: string }> };
  onboarding: object;
  agentDataConsent: object;
  accepted: boolean;
  reservationId: string;
  text: string;
  success: boolean;
}

/**
 * Takes a route in the same `METHOD /path` form that the servers use as keys. Without a token the
 * header is still sent, but carries none.
 */
async function request(cloud: Cloud, route: string, idToken = '', body?: object | FormData) {
  const [method = '', path] = route.split(' ');
  const response = await fetch(`${cloud.url}${path}`, {
    method,
    headers: { Authorization: `Bearer ${idToken}` },
    ...(body ? { body: body instanceof FormData ? body : JSON.stringify(body) } : {}),
  });
  // Rejects when the answer is not JSON, which the misbehaviour test relies on.
  return { status: response.status, body: (await response.json()) as Body };
}

const fault = (cloud: Cloud, body: object) => request(cloud, 'POST /sandbox/faults', '', body);

test('an account signs up, signs out and signs in again', async () => {
  const cloud = await start();
  const auth = client(cloud);
  // Signs up in mixed case and expects the lower-case address back, which the later sign-in then
  // uses.
  const { user } = await createUserWithEmailAndPassword(auth, 'Ada@Example.com', PASSWORD);
  expect(user).toMatchObject({ email: EMAIL, isAnonymous: false });
  expect(Date.parse(user.metadata.creationTime!)).toBeGreaterThan(Date.now() - 60_000);
  await signOut(auth);

  const again = await signInWithEmailAndPassword(auth, EMAIL, PASSWORD);
  expect(again.user.uid).toBe(user.uid);
  // The password must not appear as readable text in the saved accounts.
  expect(readFileSync(join(dataDir, 'cloud.json'), 'utf8')).not.toContain(PASSWORD);
});

// Each row breaks one rule only. The second uses a new address, so the five characters of `short`
// are at fault and not a taken address.
test.each([
  { email: EMAIL, password: PASSWORD, code: 'auth/email-already-in-use' },
  { email: 'new@example.com', password: 'short', code: 'auth/weak-password' },
  { email: 'nobody', password: PASSWORD, code: 'auth/invalid-email' },
])('signing up as $email with "$password" fails with $code', async ({ email, password, code }) => {
  const cloud = await start();
  // Takes `EMAIL` beforehand, which the first row needs in order to fail.
  await signUp(cloud);
  const attempt = createUserWithEmailAndPassword(client(cloud), email, password);
  await expect(attempt).rejects.toMatchObject({ code });
});

test('a wrong password and an unknown address are refused alike, a disabled account by name', async () => {
  const cloud = await start();
  await signUp(cloud);
  const signIn = (email: string, password: string) =>
    signInWithEmailAndPassword(client(cloud), email, password);
  await expect(signIn(EMAIL, 'wrong one')).rejects.toMatchObject({
    code: 'auth/invalid-credential',
  });
  await expect(signIn('x@y.z', PASSWORD)).rejects.toMatchObject({
    code: 'auth/invalid-credential',
  });

  // The right password is used afterwards, because a disabled account is named only once the
  // password has fitted.
  await request(cloud, 'POST /sandbox/account', '', { email: EMAIL, disabled: true });
  await expect(signIn(EMAIL, PASSWORD)).rejects.toMatchObject({ code: 'auth/user-disabled' });
});

test('the web page signs any address in and leads back with a custom token', async () => {
  const cloud = await start();
  // Ends in an open `returnScheme=`, to which `post` adds the encoded scheme.
  const page = `${cloud.settings.APP_WEBSITE_BASE_URL}/login?source=desktop&provider=google&returnScheme=`;
  const post = (scheme: string, email: string) =>
    fetch(page + encodeURIComponent(scheme), {
      method: 'POST',
      body: new URLSearchParams({ email }),
    });

  const html = await (await post('morlavex-dev', 'grace@example.com')).text();
  // The link back to the desktop program carries the token. The pattern admits only the characters
  // of a dotted base64url token, so it stops at the closing quote.
  const token = /href="morlavex-dev:\/\/auth\?customToken=([\w.-]+)"/.exec(html)?.[1];
  const { user } = await signInWithCustomToken(client(cloud), token!);
  expect(user.email).toBe('grace@example.com');

  // An address containing markup has to come back as escaped text and not as an element of the
  // page.
  const sly = await (await post('morlavex', '"><script>@x')).text();
  expect(sly).toContain('&quot;&gt;&lt;script&gt;@x');
  expect(sly).not.toContain('<script');
  // Web, script and file schemes, malformed ones and an empty one must all be refused, and no
  // token may appear in the refusal.
  for (const scheme of ['https', 'JavaScript', 'data', 'file', 'a b', 'x://evil?', '']) {
    const refused = await post(scheme, EMAIL);
    // Comparing the scheme along with the status makes a failure show which scheme caused it.
    expect([scheme, refused.status]).toEqual([scheme, 400]);
    expect(await refused.text()).not.toContain('customToken');
  }
  // An ID token is a valid token of another kind, and must not pass as a custom token.
  await expect(signInWithCustomToken(client(cloud), await user.getIdToken())).rejects.toMatchObject(
    { code: 'auth/invalid-custom-token' },
  );
});

test('an ID token lives an hour, is renewed by the client, and ends with its session', async () => {
  const cloud = await start();
  const { user, idToken } = await signUp(cloud);
  // Moves the clock one second past the hour. Only `Date` is replaced, so timers and network calls
  // go on working; the server runs in this process and sees the same time.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_601_000 });
  expect(await request(cloud, 'GET /me/entitlement', idToken)).toMatchObject({
    status: 401,
    body: { error: 'The sign-in token has expired' },
  });
  // No forced renewal is needed: the library sees that its token has run out and uses the refresh
  // token.
  const renewed = await user.getIdToken();
  expect((await request(cloud, 'GET /me/entitlement', renewed)).status).toBe(200);

  await request(cloud, 'POST /sandbox/account', '', { email: EMAIL, endSessions: true });
  // `true` forces a renewal, which fails because the refresh token belongs to the ended session.
  await expect(user.getIdToken(true)).rejects.toMatchObject({ code: 'auth/user-token-expired' });
  // The renewed ID token is refused too, although its hour has not passed.
  expect((await request(cloud, 'GET /me/entitlement', renewed)).status).toBe(401);
});

test('accounts and sign-ins survive a restart', async () => {
  const first = await start();
  const { user, idToken } = await signUp(first);
  await first.close();

  const second = await start();
  // The token was issued by the first server, so the second must accept its signature from what
  // the folder holds.
  expect((await request(second, 'GET /me/entitlement', idToken)).status).toBe(200);
  const again = await signInWithEmailAndPassword(client(second), EMAIL, PASSWORD);
  expect(again.user.uid).toBe(user.uid);
});

test('two servers on one folder keep each other’s accounts, and reading writes nothing', async () => {
  // Both servers use the same `dataDir`.
  const clouds = [await start(), await start()];
  const emails = Array.from({ length: 12 }, (_, index) => `user${index}@example.com`);
  // Even numbers sign up at the first server and odd ones at the second, all at once, so that the
  // writes to the shared file can overlap.
  const signedUp = await Promise.all(
    emails.map((email, index) => signUp(clouds[index % 2]!, email)),
  );
  // Taken after the last sign-up, so a later change could only come from the reads below.
  const { mtimeMs } = statSync(join(dataDir, 'cloud.json'));
  for (const { idToken } of signedUp) {
    // Asks both servers about each of the 12 accounts, so each must also know those that the other
    // one created.
    for (const cloud of clouds) {
      expect((await request(cloud, 'GET /me/entitlement', idToken)).status).toBe(200);
    }
  }
  expect(statSync(join(dataDir, 'cloud.json')).mtimeMs).toBe(mtimeMs);
});

test('every account route refuses a missing token and a token of another cloud', async () => {
  const cloud = await start();
  // Another folder gives this cloud accounts and a secret of its own. It lies inside `dataDir`, so
  // the usual clean-up removes it.
  const foreign = await start({ dataDir: join(dataDir, 'foreign') });
  const { idToken } = await signUp(foreign);
  // A new route that needs an account belongs in this list. The last one names a reservation that
  // does not exist: the token must be checked first, or the answer would not be 401.
  for (const route of [
    'POST /auth/firebase/session',
    'POST /managed/provider/session',
    'GET /me/entitlement',
    'GET /me/agent-data-consent',
    'POST /me/agent-data-consent',
    'POST /me/onboarding/progress',
    'POST /feedback',
    'POST /managed/voice/transcriptions',
    'POST /managed/usage/reservations',
    'POST /managed/usage/reservations/x/release',
  ]) {
    for (const token of ['', idToken]) {
      expect([route, (await request(cloud, route, token)).status]).toEqual([route, 401]);
    }
  }
});

test('the sign-in exchange answers the account, without usage when asked so', async () => {
  const cloud = await start();
  const { user, idToken } = await signUp(cloud);
  const exchange = (query: string) =>
    request(cloud, `POST /auth/firebase/session${query}`, idToken, { idToken });

  const { body } = await exchange('?includeUsage=false');
  expect(body).toMatchObject({
    user: { firebaseUid: user.uid, id: expect.any(String), email: EMAIL },
    managedProvider: { status: 'temporarily_unavailable', retryAfterMs: expect.any(Number) },
    onboarding: { tutorials: [], rewards: [] },
  });
  expect(body.entitlement).not.toHaveProperty('usage');
  // The full 40 operations remain, as a new account has used none.
  expect((await exchange('')).body.entitlement.usage.reve.remainingOperations).toBe(40);
});

test('with a gateway there is one key a scope, and a repair replaces only the asked one, once', async () => {
  // Nothing has to listen at this address, because the session answer only hands out the address
  // and the keys.
  const cloud = await start({ gatewayUrl: 'http://127.0.0.1:9' });
  const { idToken } = await signUp(cloud);
  const keys = async (headers: Record<string, string> = {}) => {
    const response = await fetch(`${cloud.url}/managed/provider/session`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${idToken}`, ...headers },
      body: '{}',
    });
    const { managedProvider } = (await response.json()) as Body;
    expect(managedProvider).toMatchObject({ status: 'ready', baseUrl: 'http://127.0.0.1:9' });
    const { chat, media, reve } = managedProvider.credentials;
    return [chat.apiKey, media.apiKey, reve.apiKey];
  };
  const [chat, media = '', reve] = await keys();
  expect(new Set([chat, media, reve]).size).toBe(3);

  // The second header identifies this repair, so that sending it again counts as a repetition.
  const repair = { 'X-Morlavex-Repair-Managed-Key': 'media', 'X-Morlavex-Recovery-ID': 'one' };
  const repaired = await keys(repair);
  // Only the middle key, for `media`, may differ from before.
  expect(repaired).toEqual([chat, expect.not.stringMatching(media), reve]);
  // The same recovery id brings no further change, so the keys equal those of the first repair.
  expect(await keys(repair)).toEqual(repaired);
});

test('the agreement is remembered in the account’s record', async () => {
  const cloud = await start();
  const { idToken } = await signUp(cloud);
  const route = '/me/agent-data-consent';
  expect((await request(cloud, `GET ${route}`, idToken)).body.accepted).toBe(false);
  const answer = { accepted: true, policyVersion: '2026-07-25' };
  await request(cloud, `POST ${route}`, idToken, answer);
  expect((await request(cloud, `GET ${route}`, idToken)).body).toMatchObject(answer);
  // The agreement must also show up in the entitlement answer, not only on its own route.
  const record = await request(cloud, 'GET /me/entitlement', idToken);
  expect(record.body.agentDataConsent).toMatchObject(answer);
});

test('tutorial progress counts each update once and grants the reward at the end', async () => {
  const cloud = await start();
  const { idToken } = await signUp(cloud);
  const send = (mutationId: string, action: string, stepId?: string) =>
    request(cloud, 'POST /me/onboarding/progress', idToken, {
      tutorialId: 'quickstart-image-to-video',
      version: 5,
      action,
      mutationId,
      stepId,
    });
  await send('a', 'started');
  await send('b', 'restarted');
  // Repeats the id `b`, so the restart counts once and `restartCount` ends at 1 instead of 2.
  await send('b', 'restarted');
  await send('c', 'step_completed', 'image_node_created');
  const { body } = await send('d', 'completed');
  expect(body.onboarding).toMatchObject({
    tutorials: [
      {
        status: 'completed',
        restartCount: 1,
        completedSteps: { image_node_created: expect.any(String) },
      },
    ],
    rewards: [{ rewardId: 'cinematic-motion-starter-pack', granted: true }],
  });
  // An unknown action is refused even though its id is new.
  expect((await send('e', 'finished')).status).toBe(400);
});

test('image operations are reserved up to the monthly limit, and released ones come back', async () => {
  const cloud = await start();
  const { idToken } = await signUp(cloud);
  const tool = { feature: 'image-tools', provider: 'fal', model: 'fal-upscale-crisp' };
  const reserve = (requestId: string, units = 1) =>
    request(cloud, 'POST /managed/usage/reservations', idToken, { ...tool, requestId, units });

  const { body } = await reserve('first');
  // The repeated `requestId` gets the same reservation and uses no second unit. Otherwise the 39
  // below would bring the total to 41, above the limit of 40.
  expect((await reserve('first')).body).toEqual(body);
  expect((await reserve('rest', 39)).status).toBe(200);
  // 1 and 39 units are taken, so a single further one exceeds the 40.
  expect(await reserve('more')).toMatchObject({
    status: 429,
    body: { code: 'REVE_MONTHLY_LIMIT_REACHED', limit: 40, resetAt: expect.any(String) },
  });
  const release = `POST /managed/usage/reservations/${body.reservationId}/release`;
  expect((await request(cloud, release, idToken, {})).status).toBe(200);
  // A reservation can be released only once, so one unit comes back and not two. That unit is what
  // lets `more` succeed below.
  expect((await request(cloud, release, idToken, {})).status).toBe(404);
  expect((await reserve('more')).status).toBe(200);
});

test('a recording is answered with a sentence, feedback with success', async () => {
  const cloud = await start();
  const { idToken } = await signUp(cloud);
  const speak = (type: string, name: string, durationSeconds: string) => {
    const form = new FormData();
    form.set('file', new Blob(['sound'], { type }), name);
    form.set('durationSeconds', durationSeconds);
    return request(cloud, 'POST /managed/voice/transcriptions', idToken, form);
  };
  // The codec suffix in the type must not prevent the recording from being accepted.
  const spoken = await speak('audio/webm;codecs=opus', 'voice.webm', '1.5');
  expect(spoken.body.text).toContain('sandbox');
  // Each of these three carries one fault: a file name without an extension, a type that is not
  // audio, and a length of zero.
  expect((await speak('audio/webm', 'blob', '1.5')).status).toBe(400);
  expect((await speak('text/plain', 'voice.webm', '1.5')).status).toBe(400);
  expect((await speak('audio/webm', 'voice.webm', '0')).status).toBe(400);
  const feedback = { message: 'The canvas is lovely', screenshots: [] };
  expect((await request(cloud, 'POST /feedback', idToken, feedback)).body.success).toBe(true);
});

test('routes misbehave on demand, in the words of their protocol, and then recover', async () => {
  const cloud = await start();
  const { idToken } = await signUp(cloud);
  const route = 'GET /me/entitlement';
  const read = () => request(cloud, route, idToken);

  await fault(cloud, { route, status: 429, times: 2 });
  // The elements are awaited from left to right, so the two reads use up the two faults in order.
  expect([(await read()).status, (await read()).status]).toEqual([429, 429]);
  await fault(cloud, { route, drop: true });
  // `fetch` reports a broken connection by rejecting, not with a status.
  await expect(read()).rejects.toThrow('fetch failed');
  await fault(cloud, { route, nonsense: true, status: 502 });
  // The answer arrives, but `request` fails while parsing it.
  await expect(read()).rejects.toThrow('JSON');
  await fault(cloud, { route, delayMs: 80 });
  const before = performance.now();
  expect((await read()).status).toBe(200);
  // Slightly less than the 80 ms asked for, which leaves room for timer rounding.
  expect(performance.now() - before).toBeGreaterThan(75);

  const signIn = 'POST /identitytoolkit.googleapis.com/v1/accounts:signInWithPassword';
  // The message must arrive in the sign-in protocol's error shape, or the library could not turn
  // it into its own code.
  await fault(cloud, { route: signIn, status: 400, message: 'TOO_MANY_ATTEMPTS_TRY_LATER' });
  await expect(signInWithEmailAndPassword(client(cloud), EMAIL, PASSWORD)).rejects.toMatchObject({
    code: 'auth/too-many-requests',
  });
  // A misspelled route is refused at once instead of leaving a fault that never takes effect.
  expect((await fault(cloud, { route: 'GET /typo', drop: true })).status).toBe(400);
});

// Origin `null` appears twice: the window and a foreign frame both send it, and only the key tells
// them apart.
test.each([
  { from: 'a program', headers: {}, passes: true },
  { from: 'the page in development', headers: { Origin: 'http://localhost:5173' }, passes: true },
  { from: 'the window', headers: { Origin: 'null' }, hasKey: true, passes: true },
  { from: 'a frame of a web page', headers: { Origin: 'null' }, passes: false },
  { from: 'a web page', headers: { Origin: 'https://example.com' }, passes: false },
  { from: 'an image of a web page', headers: { 'Sec-Fetch-Site': 'cross-site' }, passes: false },
  { from: 'a foreign name for this machine', headers: { Host: 'example.com' }, passes: false },
])('$from may drive the cloud: $passes', async ({ headers, hasKey, passes }) => {
  const { url, settings } = await start();
  const path = `/sandbox/requests?key=${hasKey ? settings.APP_SIGN_IN_API_KEY : ''}`;
  // `get` from `node:http` sends headers such as `Host` and `Origin` just as they are given.
  const question = get(url + path, { headers: headers as Record<string, string> });
  const [{ statusCode }] = await once(question, 'response');
  expect(statusCode).toBe(passes ? 200 : 403);
});

test('a page without an origin of its own may call with a token', async () => {
  const cloud = await start();
  // This is the preflight that a browser sends before the real call. It carries no token, so the
  // route must answer it without one.
  const response = await fetch(`${cloud.url}/me/entitlement`, {
    method: 'OPTIONS',
    headers: {
      Origin: 'null',
      'Access-Control-Request-Headers': 'authorization,x-morlavex-timezone',
    },
  });
  expect(response.status).toBe(204);
  expect(response.headers.get('access-control-allow-origin')).toBe('*');
  // The browser would block the real call if a header that it asked about were missing here.
  expect(response.headers.get('access-control-allow-headers')).toContain('x-morlavex-timezone');
});
