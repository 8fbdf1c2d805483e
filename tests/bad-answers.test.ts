/*
 * Runs the page's session and the shell's message handlers in one process and feeds them bad
 * answers, to see whether somebody who has signed in keeps their projects. `fetch` is stubbed with
 * `answer`, which looks in `instead` before it falls back on a good answer. In the desktop form,
 * requests for the account go through `askShell` and the registry to handlers whose callbacks
 * write `shell`; the browser form has a web client in that place. Tests share `person`, `shell`,
 * `instead` and a fake clock, so `instead` has to be set before the start or refresh that it
 * should disturb.
 */
import { deleteApp, getApps } from '@firebase/app';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createAccountBridgeHandlers } from '../server/ipc/account-bridge-handlers.ts';
import { createMessageRegistry } from '../server/ipc/message-registry.ts';
import { createMessageTelemetry } from '../server/ipc/message-telemetry.ts';
import { Failure } from '../shared/failure.ts';

/** Modules of the page. They need the types of a browser, which this folder doesn't have. */
const load = (module: string) => import(`../src/session/${module}.ts`);
const { createShellAuthClient, createWebAuthClient } = await load('auth-backend-client');
const { fakeBrowser } = await load('fakes');
const { connectHostedSignIn } = await load('hosted-sign-in');
const { createSession } = await load('session');
const { isAccountReady } = await load('session-state');
const { createSignInClient } = await load('sign-in-client');

const CLOUD = 'https://cloud.example';
const HOUR_MS = 60 * 60_000;

const encode = (part: object) => Buffer.from(JSON.stringify(part)).toString('base64url');
/**
 * Both times come from the faked clock, in seconds. A token lasts 3600 of them, so once a test
 * moves the clock by two hours, a token made before is at least an hour past its end.
 */
function makeToken() {
  const iat = Math.floor(Date.now() / 1000);
  return `${encode({ alg: 'none' })}.${encode({ sub: 'mira', iat, auth_time: iat, exp: iat + 3600 })}.x`;
}

/** The services that say who is signed in, with the end of their address and a good answer. */
const services = {
  'the hosted sign-in': {
    path: '/v1/accounts:lookup',
    good: () => ({ users: [{ localId: 'mira', email: 'mira@example.com' }] }),
  },
  'the token host': {
    path: '/v1/token',
    good: () => ({ access_token: makeToken(), refresh_token: 'refresh', expires_in: '3600' }),
  },
  'the account service': {
    path: '/auth/firebase/session',
    good: () => ({ user: { firebaseUid: 'mira' }, entitlement: { managedModels: ['nano'] } }),
  },
  'the account status': { path: '/me/entitlement', good: () => ({ usage: { images: 1 } }) },
};
type Service = keyof typeof services;
type Answer = (signal?: AbortSignal | null) => Promise<Response>;

/** What a service answers in place of its good answer. */
let instead: Partial<Record<Service, Answer>>;

async function answer(address: string | URL | Request, { signal }: RequestInit = {}) {
  const { pathname } = new URL(String(address));
  if (pathname.endsWith(':signInWithPassword')) {
    return Response.json({ localId: 'mira', idToken: makeToken(), refreshToken: 'refresh' });
  }
  const name = (Object.keys(services) as Service[]).find((one) =>
    pathname.endsWith(services[one].path),
  );
  if (!name) throw new Error(`Nothing answers ${address}`);
  // The fallback looks at what the function returns, not at what its promise settles to: a promise
  // that hangs or rejects is passed on, while a plain `undefined` brings the good answer. The test
  // of repeated refusals relies on that.
  return instead[name]?.(signal) ?? Response.json(services[name].good());
}

type Form = 'desktop' | 'browser';
let page: EventTarget;
let person: ReturnType<typeof openWindow>;
/** What the shell knows. It outlives the window, as its stored account does. */
let shell: { account?: string; remembered?: string };

/** Each test begins later than the one before has ended, since the sign-in library keeps its token. */
let now = Date.UTC(2027, 0, 1);

beforeEach(() => {
  // The clock of a running test doesn't move `now`, so this step must exceed the longest test. One
  // goes through 450 bad answers and jumps 2 hours for each, which makes 900 hours or 37.5 days;
  // its waits add less than a day.
  now += 90 * 24 * HOUR_MS;
  // `setImmediate` stays real, because `pass` uses it to give the event loop a turn while the
  // other timers stand still.
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'],
    now,
  });
  for (const level of ['error', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  // The built-in timeout signal runs on the real clock, which `pass` can't advance. This one hangs
  // on the faked `setTimeout`, so a request that meets silence ends in fake time.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
    const ending = new AbortController();
    setTimeout(() => ending.abort(new DOMException('Too late', 'TimeoutError')), ms);
    return ending.signal;
  });
  vi.stubGlobal('fetch', answer);
  fakeBrowser();
  page = Reflect.get(globalThis, 'window');
  [instead, shell] = [{}, {}];
});
afterEach(async () => {
  // The window closes while the stubs and the fake clock are still in place. Some tests have
  // closed it already, so closing has to bear a second call.
  await person.close();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/** Lets time pass, and everything happen that waits for it. */
async function pass(ms = 0) {
  // Timers and promises take turns: 90,000 ms become twelve steps of 7,500, and a timer that is
  // only set after an answer in one step can still fire in a later one. With 0 ms it is twelve
  // turns for chains of promises to settle.
  for (let step = 0; step < 12; step++) {
    await vi.advanceTimersByTimeAsync(ms / 12);
    await new Promise(setImmediate);
  }
}

const request = createMessageRegistry({
  handlers: createAccountBridgeHandlers({
    getBackendBaseUrl: () => CLOUD,
    onAuthenticatedAccount(user) {
      shell = { account: user?.firebaseUid, remembered: user?.firebaseUid };
    },
    onClearAuthenticatedAccount() {
      shell = {};
    },
    onRestoreLocalAccount(firebaseUid) {
      // Only the account remembered from the last sign-in comes back. Another id, or a shell that
      // has been cleared, leaves `account` undefined and reports `restored: false`.
      shell.account = shell.remembered === firebaseUid ? firebaseUid : undefined;
      return { restored: shell.account !== undefined };
    },
  }),
  telemetry: createMessageTelemetry(),
});

/**
 * Unwraps the registry's envelope as a caller in the page expects it: the value, or a thrown
 * `Failure` that carries the envelope's fields along.
 */
async function askShell(name: string, payload: object) {
  const envelope = await request(name, payload);
  if (envelope.ok) return envelope.value;
  throw new Failure(envelope.message, { ...envelope });
}

/**
 * Each call stands for a new start of the page, with its own session. What was known before comes
 * only from what outlives a window, such as `shell` and the stored sign-in.
 */
function openWindow(form: Form) {
  const isDesktop = form === 'desktop';
  const hosted = connectHostedSignIn({
    apiKey: 'key',
    authDomain: 'cloud.example',
    projectId: 'project',
    appId: 'app',
    messagingSenderId: 'sender',
  });
  const session = createSession(
    {
      signIn: createSignInClient(hosted),
      cloud: isDesktop ? createShellAuthClient(CLOUD, askShell) : createWebAuthClient(CLOUD),
      ...(isDesktop && {
        restoreLocalAccount: (firebaseUid: string) =>
          askShell('restore-local-account', { firebaseUid }),
      }),
    },
    { websiteBaseUrl: '', returnScheme: '' },
  );
  const stop = session.start();
  return {
    ...session.actions,
    /** Whether the person has their projects, in the page and in the shell. */
    isAtWork: () =>
      isAccountReady(session.store.getState()) && (!isDesktop || shell.account === 'mira'),
    isConfirmed: () => session.store.getState().isConfirmed,
    async close() {
      stop();
      // The next window connects the hosted sign-in again, so the apps of this one are deleted
      // first. That doesn't sign the person out.
      await Promise.all(getApps().map(deleteApp));
    },
  };
}

async function signIn(form: Form) {
  person = openWindow(form);
  await pass();
  // A stored sign-in may already have opened the projects; the form is only filled in when it
  // hasn't. The services must answer well by now, or the expectation below fails.
  if (person.isAtWork()) return;
  person.signInEmail('mira@example.com', 'secret');
  await pass();
  expect(person.isAtWork()).toBe(true);
}

async function signInAgain(form: Form) {
  await person.close();
  await signIn(form);
}

const bodies = {
  'its own error': '{"error":{"message":"BUSY"}}',
  'an empty object': '{}',
  'a web page': '<!doctype html><title>Welcome to our hotel</title>',
  'half an answer': '{"user":{"firebaseUid":"mi',
  nothing: null,
};
/**
 * `Response` throws when one of these statuses is given a body, so they are built with null.
 */
const WITHOUT_BODY = [204, 205, 304];
/**
 * 200 to 599, the whole range that the constructor of `Response` accepts.
 */
const ALL = Array.from({ length: 400 }, (_, index) => 200 + index);
const COMMON = [200, 302, 400, 401, 403, 404, 407, 429, 500, 502, 503, 511];

const respond = (status: number, body: string | null): Answer => {
  const type = body?.startsWith('<') ? 'text/html' : 'application/json';
  // Builds a new response for each call, since a body can be read only once and a client may ask
  // again.
  return async () => new Response(body, { status, headers: { 'Content-Type': type } });
};

/**
 * 450 in all: two without a response, 400 statuses with the service's own error, and 12 for each
 * of the four other bodies.
 */
const badAnswers: [name: string, answer: Answer][] = [
  ['a lost connection', () => Promise.reject(new TypeError('fetch failed'))],
  [
    'silence',
    (signal) =>
      new Promise((_, fail) => {
        // Settles only through the caller's signal. A request without one would hang for good.
        signal?.addEventListener('abort', () => fail(signal.reason));
      }),
  ],
  ...Object.entries(bodies).flatMap(([name, body]) =>
    (name === 'its own error' ? ALL : COMMON).map((status): [string, Answer] => [
      `${name} with ${status}`,
      respond(status, WITHOUT_BODY.includes(status) ? null : body),
    ]),
  ),
];

/** The only answers that end a session: the account service says why it refuses somebody. */
const refusalsOf = (service: Service) =>
  service.startsWith('the account')
    ? ['its own error', 'an empty object'].flatMap((name) =>
        [401, 403].map((status) => `${name} with ${status}`),
      )
    : [];

const table = (['desktop', 'browser'] as const).flatMap((form) =>
  (Object.keys(services) as Service[]).map((service) => ({ form, service })),
);

test.each(table)(
  'in the $form, whatever $service answers at the start opens the projects',
  async ({ form, service }) => {
    // Names are collected rather than checked one by one, so a failure shows every answer that
    // ended the session.
    const lost: string[] = [];
    await signIn(form);
    for (const [name, bad] of badAnswers) {
      await person.close();
      // The next start needs a new token.
      vi.setSystemTime(Date.now() + 2 * HOUR_MS);
      // Wrapped so that the test can prove the bad answer was really asked for; a start that
      // skipped the service would pass otherwise.
      const asked = vi.fn(bad);
      instead = { [service]: asked };
      person = openWindow(form);
      // Silence needs time for the timeouts to run out. The other answers arrive at once.
      await pass(name === 'silence' ? 90_000 : 0);
      expect(asked).toHaveBeenCalled();
      if (!person.isAtWork()) lost.push(name);
      instead = {};
      if (lost.includes(name)) await signInAgain(form);
      else await pass(45_000);
      // The name stands beside the value so that a failure tells which answer it was.
      expect([name, person.isConfirmed()]).toEqual([name, true]);
    }
    // The order counts too. For both account services it is their own error with 401 and 403, then
    // the empty object with 401 and 403; a web page with 401 is no refusal. For the other services
    // the list is empty.
    expect(lost).toEqual(refusalsOf(service));
  },
);

// The hosted sign-in itself is only asked at the start.
test.each(table.filter(({ service }) => service !== 'the hosted sign-in'))(
  'in the $form, whatever $service answers later leaves the projects open',
  async ({ form, service }) => {
    const lost: string[] = [];
    await signIn(form);
    for (const [name, bad] of badAnswers) {
      const asked = vi.fn(bad);
      instead = { [service]: asked };
      // This moves the date without firing timers, so the token has run out before the refresh
      // asks for anything.
      vi.setSystemTime(Date.now() + 2 * HOUR_MS);
      // The person asks, and then the window by itself.
      person.refreshAccess();
      await pass(name === 'silence' ? 90_000 : 0);
      await pass(60_000);
      expect(asked).toHaveBeenCalled();
      if (!person.isAtWork()) lost.push(name);
      instead = {};
      if (lost.includes(name)) await signInAgain(form);
    }
    expect(lost).toEqual(refusalsOf(service));
  },
);

const TOKEN_EXPIRED = respond(400, '{"error":{"code":400,"message":"TOKEN_EXPIRED"}}');
const DISABLED = respond(403, '{"error":"This account is disabled"}');

test.each([
  { service: 'the token host', refusal: TOKEN_EXPIRED, times: 1, isKept: true },
  { service: 'the token host', refusal: TOKEN_EXPIRED, times: 2, isKept: false },
  { service: 'the account service', refusal: DISABLED, times: 1, isKept: true },
  { service: 'the account service', refusal: DISABLED, times: 2, isKept: false },
])('a refusal that $service says $times times keeps the session: $isKept', async (row) => {
  const { service, refusal, times, isKept } = row;
  for (const moment of ['start', 'later']) {
    await signIn('desktop');
    if (moment === 'start') await person.close();
    vi.setSystemTime(Date.now() + 2 * HOUR_MS);
    let left = times;
    // With `times` at 1, the first call refuses and leaves 0, and the second returns `undefined`,
    // which `answer` turns into a good answer. Later calls stay good as well, so the next round
    // can sign in without a reset.
    instead = { [service]: () => (left-- > 0 ? refusal() : undefined) };
    if (moment === 'start') person = openWindow('desktop');
    else person.refreshAccess();
    await pass();
    // `left < 1` shows that every planned refusal was used up; a session that survived because it
    // asked too seldom would not count.
    expect([moment, left < 1, person.isAtWork()]).toEqual([moment, true, isKept]);
    await person.close();
  }
});

test('what an assistant reports while it is not known who is signed in changes nothing', async () => {
  await signIn('desktop');
  await person.close();
  // Unlike the silence above, this ignores the signal, so no timeout can settle who is signed in.
  instead = { 'the hosted sign-in': () => new Promise(() => {}) };
  person = openWindow('desktop');
  await pass();
  page.dispatchEvent(new Event('morlavex:managed-usage-updated'));
  await pass();
  expect(person.isAtWork()).toBe(true);
});
