/*
 * Starts the application as a process with a profile of its own and checks what happens at its
 * start, at sign-in, after crashes and at its end. The tests depend on their order: they begin
 * signed out, one of them signs up, and the later ones rely on that account. `application` is
 * replaced when it is started anew, and its `window` when the page has crashed, so a test takes
 * both from there when it begins. Faults are set in the cloud of the profile by request, and
 * `received` reads back what arrived there.
 */
import { once } from 'node:events';
import { globSync, mkdirSync, readdirSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import {
  type Application,
  createProfile,
  openWindowOf,
  type Profile,
  portFileOf,
  signInLink,
  startApplication,
  startShell,
  submitSignUp,
  waitForBrowsersToEnd,
} from './kit/application.ts';
import { askShell, invokeShell } from './kit/ask-shell.ts';
import { childrenOf } from './kit/children-of.ts';

let profile: Profile;
/** Each test goes on where the last one has left it. */
let application: Application;

beforeAll(async () => {
  profile = await createProfile();
  application = await startApplication(profile);
});
afterAll(async () => {
  // The process ends before its profile is removed. Both are optional here, because `beforeAll`
  // may have failed before it set them.
  await application?.stop('SIGKILL');
  await profile?.remove();
});

/**
 * Matches the whole text, so a longer message that merely contains the word doesn't count.
 */
const isReady = () => application.window.getByText('Ready', { exact: true }).waitFor();

test('what the window asks before the backend is there is answered', async () => {
  // Asked right after the start, without `isReady`, so this has to remain the first test.
  expect(await askShell(application.window, 'key-status')).toBeTruthy();
});

test('a second start hands its sign-in link to the window that is open', async () => {
  const { window } = application;
  await window.getByRole('button', { name: 'Continue with Google' }).waitFor();
  const { token, link } = await signInLink(profile, 'grace@example.com');
  const question = window.getByTestId('offered-sign-in');
  // Starts a second process with the link, which has to end by itself with code 0, and then looks
  // at the question in the first window. `suggested` is the button that has the focus, so what
  // Enter would choose.
  async function handOver(suggested: string) {
    const second = startShell(profile, link);
    // If the second process doesn't end by itself, the test fails by its time limit and this still
    // removes it.
    onTestFinished(() => void second.kill('SIGKILL'));
    await new Promise((done) => second.once('exit', done));
    expect(second.exitCode).toBe(0);
    await question.getByText('Sign in as grace@example.com?').waitFor();
    await expect.poll(() => window.evaluate('document.activeElement.innerText')).toBe(suggested);
  }
  // Nobody has asked for a link yet, so refusing is suggested. After the click on "Continue with
  // Google" the same link is expected to suggest accepting.
  await handOver('Stay signed out');
  await question.getByTestId('offered-sign-in-refuse').click();
  // Now somebody has asked for it.
  await window.getByRole('button', { name: 'Continue with Google' }).click();
  await window.getByRole('button', { name: 'Open Google again' }).waitFor();
  await handOver('Use the link');
  await question.getByTestId('offered-sign-in-accept').click();
  await window.getByTestId('account-button').click();
  await window.getByTestId('account-email').getByText('grace').waitFor();
  // The link has passed through two processes by now, and its token must not have reached the log.
  expect(application.log()).not.toContain(token);
  // The next test needs the sign-in form again.
  await window.getByTestId('sign-out').click();
});

test('a refused sign-in moves nothing in its form, and its reason goes with the next choice', async () => {
  const { window } = application;
  const password = window.getByLabel('Password');
  await window.getByLabel('Email').fill('nobody@example.com');
  await password.fill('wrong-password');
  // Compared with the place after the refusal, so the message may not push the field or change its
  // size.
  const before = await password.boundingBox();
  await window.getByTestId('sign-in-submit').click();
  const reason = window.getByText('That email or password is incorrect.');
  await reason.waitFor();
  expect(await password.boundingBox()).toEqual(before);
  await window.getByTestId('sign-in-switch').click();
  await reason.waitFor({ state: 'detached' });
  // Leads back to the form for signing in, as the first switch has left it.
  await window.getByTestId('sign-in-switch').click();
});

test('an account service that is down says so, and signing in works once it is back', async () => {
  // With `times: 1` the first request fails and the second gets through, so "Try again" can
  // succeed without the fault being removed.
  const fault = { route: 'POST /auth/firebase/session', status: 500, times: 1 };
  await fetch(`${profile.cloud.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify(fault),
    headers: { 'Content-Type': 'application/json' },
  });
  const { window } = application;
  await submitSignUp(window);
  await window.getByText('We could not load your').waitFor();
  await window.getByRole('button', { name: 'Try again' }).click();
  await window.getByTestId('canvas').waitFor();
});

test('whoever was here before waits at one screen, which does not go and come again', async () => {
  const { window } = application;
  // Runs on each load before the scripts of the page, so the first screen isn't missed. The set
  // holds elements, not sightings: one that stays counts once however often the page changes, and
  // one that is built anew makes it two. It watches `document`, as there is no body yet.
  await window.addInitScript(`{
    window.screens = new Set();
    const note = () => {
      const screen = document.querySelector('[data-testid="sign-in-screen"]');
      if (screen) window.screens.add(screen);
    };
    new MutationObserver(note).observe(document, { childList: true, subtree: true });
  }`);
  await window.reload();
  await window.getByTestId('canvas').waitFor();
  expect(await window.evaluate('screens.size')).toBe(1);
});

test('a busy sign-in service signs nobody out', async () => {
  const exchanges = async () =>
    (await received()).filter(({ route }) => route === 'POST /auth/firebase/session').length;
  // Earlier tests have made such requests too, so only a higher number shows that the reload has
  // led to a new one.
  const before = await exchanges();
  const route = 'POST /identitytoolkit.googleapis.com/v1/accounts:lookup';
  await fetch(`${profile.cloud.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify({ route, status: 429, message: 'RESOURCE_EXHAUSTED' }),
  });
  await application.window.reload();
  await expect.poll(exchanges).toBeGreaterThan(before);
  await application.window.getByTestId('canvas').waitFor();
  // Makes sure that the fault was really met. Otherwise the canvas would appear without proving
  // anything.
  expect((await received()).findLast((one) => one.route === route)?.status).toBe(429);
});

test('killed processes come back or leave nothing behind', async () => {
  await isReady();
  const [first] = backendsOf(application);
  process.kill(first as number, 'SIGKILL');
  // First the killed one has to be gone, then there has to be exactly one. The number alone would
  // also fit the old process before its end is noticed.
  await expect.poll(() => backendsOf(application)).not.toContain(first);
  await expect.poll(() => backendsOf(application)).toHaveLength(1);
  await isReady();

  // Listed before the kill, because afterwards the children can't be found through their parent
  // any more.
  const children = childrenOf(application.process.pid);
  expect(children.length).toBeGreaterThan(1);
  await application.stop('SIGKILL');
  await expect.poll(() => children.filter(isAlive)).toEqual([]);
});

test('a backend that cannot start says why, and a foreign database gives way to a new one', async () => {
  const database = join(profile.libraryDir, 'app.db');
  // The application was killed by the test before, so nobody has these files open. The pattern
  // also takes files that add something to the name, such as `app.db-wal`.
  for (const file of globSync(`${database}*`)) rmSync(file);
  // A folder can't be opened as a database, so the backend fails although the path exists.
  mkdirSync(database);
  application = await startApplication(profile);
  const { window } = application;
  // Whoever was signed in still is.
  await window.getByTestId('canvas').waitFor();
  await window.getByTestId('alert').getByText('Cannot open the database app.db').waitFor();

  rmdirSync(database);
  writeFileSync(database, 'Milk, bread, lanterns. '.repeat(500));
  // Waits from before the click, as the notice may open before the next line runs. The same goes
  // for the exits and the closing window in the last test.
  const notice = window.context().waitForEvent('page');
  await window.getByRole('button', { name: 'Try again' }).click();
  await isReady();
  const [aside] = readdirSync(profile.libraryDir).filter((name) => name.includes('.db.corrupt-'));
  await (await notice).getByText(`was kept as ${aside}`).waitFor();
});

test('a window whose page has crashed shows the canvas again', async () => {
  const { window } = application;
  const session = await window.context().newCDPSession(window);
  // Not awaited, since a crashed page may never answer. An error from the lost connection is
  // expected and dropped.
  session.send('Page.crash').catch(() => {});
  await expect.poll(application.log).toContain("the page's process is gone");
  // The crashed page of the old connection can't be used any more.
  application.window = (await openWindowOf(profile)).window;
  await application.window.getByTestId('canvas').waitFor();
});

test('whoever starts it again while it still writes gets a window', async () => {
  // Ten minutes, far longer than the application may take to end, so the request remains open
  // throughout.
  const fault = { route: 'GET /me/entitlement', delayMs: 600_000, times: 2 };
  await fetch(`${profile.cloud.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify(fault),
    headers: { 'Content-Type': 'application/json' },
  });
  const { window, process: ending } = application;
  // A request without an answer keeps it from ending for some seconds.
  invokeShell(window, 'account-status', { idToken: 'token' }).catch(() => {});
  await expect.poll(() => isUnanswered('GET /me/entitlement')).toBe(true);
  const [ended, closed] = [once(ending, 'exit'), window.waitForEvent('close')];
  // A port file that is found later can then only come from the new start, and `openWindowOf`
  // isn't led to the old process.
  rmSync(portFileOf(profile));
  ending.kill();
  await closed;
  const second = startShell(profile);
  // Both processes have to end, the second one that was started as well, and still a window must
  // be there to be opened afterwards.
  await Promise.all([ended, once(second, 'exit')]);

  const again = await openWindowOf(profile);
  await again.window.getByTestId('canvas').waitFor();
  await again.window.close();
  // `afterAll` knows only `application`, so what was started here is closed and waited for here.
  await waitForBrowsersToEnd(profile);
});

/** The requests that the cloud has received so far. */
async function received() {
  const answer = await fetch(`${profile.cloud.url}/sandbox/requests`);
  return (await answer.json()) as { route: string; status: number }[];
}

/**
 * The cloud lists a request with status 0 until it has answered it.
 */
const isUnanswered = async (wanted: string) =>
  (await received()).some(({ route, status }) => route === wanted && status === 0);

const backendsOf = ({ process: { pid } }: Application) =>
  childrenOf(pid)
    .filter(({ command }) => command.includes('server/index'))
    .map((child) => child.pid);

function isAlive({ pid }: { pid: number }) {
  try {
    // Signal 0 isn't delivered. It only checks for the process and throws if there is none.
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}
