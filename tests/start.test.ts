import { mkdirSync, readdirSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import {
  type Application,
  createProfile,
  type Profile,
  signInLink,
  signUp,
  startApplication,
  startShell,
  submitSignUp,
} from './kit/application.ts';
import { askShell } from './kit/ask-shell.ts';
import { childrenOf } from './kit/children-of.ts';

// Each test starts one or two whole applications, which takes a busy machine half a minute.
vi.setConfig({ testTimeout: 120_000, hookTimeout: 60_000 });

let profile: Profile;
let application: Application;

beforeEach(async () => {
  profile = await createProfile();
});
afterEach(async () => {
  await application.stop('SIGKILL');
  await profile.remove();
});

const untilSoon = { timeout: 30_000 };
const isReady = () => application.window.getByText('Ready', { exact: true }).waitFor();

test('a newcomer signs in, and killed processes come back or leave nothing behind', async () => {
  application = await startApplication(profile);
  // The backend needs longer than the window, so this is asked before there is one.
  await askShell(application.window, 'key-status');
  await signUp(application.window);
  await isReady();

  const [first] = backendsOf(application);
  process.kill(first as number, 'SIGKILL');
  await expect.poll(() => backendsOf(application), untilSoon).not.toContain(first);
  await expect.poll(() => backendsOf(application), untilSoon).toHaveLength(1);
  await isReady();

  const children = childrenOf(application.process.pid);
  expect(children.length).toBeGreaterThan(1);
  await application.stop('SIGKILL');
  await expect.poll(() => children.filter(isAlive), untilSoon).toEqual([]);

  application = await startApplication(profile);
  await application.window.getByTestId('canvas').waitFor();
});

test('a second start hands its sign-in link to the window that is open', async () => {
  application = await startApplication(profile);
  await application.window.getByRole('button', { name: 'Continue with Google' }).waitFor();
  const { token, link } = await signInLink(profile, 'grace@example.com');
  const second = startShell(profile, link);
  onTestFinished(() => void second.kill('SIGKILL'));
  await new Promise((done) => second.once('exit', done));
  expect(second.exitCode).toBe(0);
  const question = application.window.getByTestId('offered-sign-in');
  await question.getByText('Sign in as grace@example.com?').waitFor();
  await expect
    .poll(() => application.window.evaluate('document.activeElement.innerText'))
    .toBe('Stay signed out');
  await question.getByTestId('offered-sign-in-accept').click();
  await application.window.getByTestId('account-button').click();
  await application.window.getByTestId('account-email').getByText('grace').waitFor();
  expect(application.log()).not.toContain(token);
});

test('a refused sign-in moves nothing in its form, and its reason goes with the next choice', async () => {
  application = await startApplication(profile);
  const { window } = application;
  const password = window.getByLabel('Password');
  await window.getByLabel('Email').fill('nobody@example.com');
  await password.fill('wrong-password');
  const before = await password.boundingBox();
  await window.getByTestId('sign-in-submit').click();
  const reason = window.getByText('That email or password is incorrect.');
  await reason.waitFor();
  expect(await password.boundingBox()).toEqual(before);
  await window.getByTestId('sign-in-switch').click();
  await reason.waitFor({ state: 'detached' });
});

test('an account service that is down says so, and signing in works once it is back', async () => {
  application = await startApplication(profile);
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

test('a backend that cannot start says why, and a foreign database gives way to a new one', async () => {
  const database = join(profile.libraryDir, 'app.db');
  mkdirSync(database, { recursive: true });
  application = await startApplication(profile);
  const { window } = application;
  await signUp(window);
  await window.getByRole('alert').getByText('Cannot open the database app.db').waitFor();

  rmdirSync(database);
  writeFileSync(database, 'Milk, bread, lanterns. '.repeat(500));
  const notice = window.context().waitForEvent('page');
  await window.getByRole('button', { name: 'Try again' }).click();
  await isReady();
  const [aside] = readdirSync(profile.libraryDir).filter((name) => name.includes('.db.corrupt-'));
  await (await notice).getByText(`was kept as ${aside}`).waitFor();
});

const backendsOf = ({ process: { pid } }: Application) =>
  childrenOf(pid)
    .filter(({ command }) => command.includes('server/index'))
    .map((child) => child.pid);

function isAlive({ pid }: { pid: number }) {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}
