/*
 * Starts the built shell as a child process and talks to it in lines: a JSON pair of name and
 * payload goes in, and answers come out between lines of log. The tests share one profile and run
 * in order. The first uses the shell from the setup and signs in, the closing test ends that
 * process, and the later ones start new ones on the same folder, where earlier drafts remain.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { globSync, mkdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { buildShell } from '../scripts/build.ts';
import { createProfile, type Profile, submissions } from './kit/application.ts';

let profile: Profile;
let shell: ChildProcess;
/**
 * Belongs to the current process and is replaced together with it. Answers carry no name or
 * number, so they are told apart only by the order in which they are read.
 */
let lines: AsyncIterator<string>;

beforeAll(async () => {
  await buildShell();
  profile = await createProfile();
  mkdirSync(join(profile.libraryDir, 'images'), { recursive: true });
  const picture = sharp({ create: { width: 600, height: 300, channels: 3, background: 'teal' } });
  writeFileSync(join(profile.libraryDir, 'images/a.png'), await picture.png().toBuffer());
  startShell();
});
afterAll(async () => {
  shell?.kill('SIGKILL');
  await profile?.remove();
});

/**
 * The caller's variables come last and replace those above. The previous process should have ended
 * by then, as the variable for it is overwritten and the cleanup kills only the latest.
 */
function startShell(env: NodeJS.ProcessEnv = {}) {
  shell = spawn(process.execPath, [join(import.meta.dirname, 'built-shell/run.ts')], {
    env: {
      ...profile.env,
      TEST_USER_DATA: profile.folder,
      APP_DEVELOPMENT_EMAIL: 'dev@example.com',
      APP_DEVELOPMENT_PASSWORD: 'lovelace',
      ...env,
    },
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  lines = createInterface({ input: shell.stdout! })[Symbol.asyncIterator]();
}

/**
 * Does not wait for an answer. If one comes, it stays in the stream, and the next ask would read
 * it as its own.
 */
const tell = (name: string, payload: object = {}) =>
  shell.stdin!.write(`${JSON.stringify([name, payload])}\n`);

/** What the shell answers, and what it did with the library until then. */
function ask(name: string, payload?: object) {
  tell(name, payload);
  return nextAnswer();
}

async function nextAnswer() {
  for (;;) {
    const { value, done } = await lines.next();
    // A shell that ended early makes the test fail here at once instead of waiting until its time
    // runs out.
    if (done) throw new Error('The shell has ended');
    // The log comes the same way.
    if (value.startsWith('{"answer"')) return JSON.parse(value) as Record<string, unknown>;
  }
}

/**
 * Creates the account directly at the profile's cloud and gives only the token to the shell, so
 * the answer is that of the exchange.
 */
async function signUp(email: string) {
  const signUp = `${profile.cloud.url}/identitytoolkit.googleapis.com/v1/accounts:signUp`;
  const account = JSON.stringify({ email, password: 'secret' });
  const response = await fetch(signUp, { method: 'POST', body: account });
  const { idToken } = (await response.json()) as { idToken: string };
  return ask('sign-in-exchange', { idToken });
}

test('the built shell passes everything on, and leaves the library to other processes', async () => {
  expect(await signUp('ada@example.com')).toMatchObject({ answer: { ok: true } });
  const project = { id: 'harbour', title: 'Harbour', nodes: [] };
  expect(await ask('save-workflow', project)).toMatchObject({ answer: { ok: true } });
  expect(await ask('get-workflow', { workflowId: 'harbour' })).toMatchObject({
    answer: { ok: true, value: { title: 'Harbour' } },
  });
  const preview = await ask('app://library/images/a.png?canvasPreview=128');
  // The comparison is exact, so the empty list counts: the shell's own process touched nothing in
  // the library while the preview was made.
  expect(preview).toEqual({ answer: [200, 'image/webp', true], touched: [] });
});

test('the page gets the development account, but not as an argument of its process', async () => {
  expect(await ask('development-account', {})).toMatchObject({
    answer: { value: { email: 'dev@example.com', password: 'lovelace' } },
  });
  const options = JSON.stringify((await ask('windows')).answer);
  // Shows that the text really contains the arguments of the window. Otherwise the password could
  // be absent from it for the wrong reason.
  expect(options).toContain('--morlavex-page-settings=');
  expect(options).not.toContain('lovelace');
});

test('a text has a menu, and a sign-in that could not come back is refused at once', async () => {
  const menu = await ask('right-click', { isEditable: true, selectionText: '' });
  expect(menu.answer).toEqual([expect.arrayContaining(['cut', 'copy', 'paste'])]);
  const url = 'https://example.com/login?returnScheme=morlavex-dev';
  expect(await ask('open-in-browser', { url })).toMatchObject({
    answer: { ok: false, message: expect.stringContaining('Use your email and password') },
  });
});

/** Sends a draft that takes a while to write. */
function sendDraft(workflowId: string) {
  const opening = { id: workflowId, version: 1 };
  // The title alone has 5,000,000 bytes, so a draft that was written whole is larger than the
  // limit in expectOrderlyEnd, and one that broke off is not.
  const draft = { title: 'x'.repeat(5_000_000) };
  tell('append-draft', { workflowId, opening, draft, start: { isWhole: true } });
}

/** Whether the shell ended by itself, with all drafts written. */
async function expectOrderlyEnd(drafts: number) {
  // An exit that has already happened sends no further event, so waiting for it would never end.
  // The exit code is null only while the process runs or if a signal ended it.
  if (shell.exitCode === null) await once(shell, 'exit');
  expect(shell.exitCode).toBe(0);
  const sizes = globSync('drafts/*.draft', { cwd: profile.folder }).map(
    (name) => statSync(join(profile.folder, name)).size,
  );
  // The folder is shared by all starts, so the number is a running total: 1 after the first
  // closing, 2 after the shutdown with a draft, and still 2 after the last one, which sends none.
  expect(sizes.filter((size) => size > 5_000_000)).toHaveLength(drafts);
}

test('closing asks about a picture that would be lost, and keeps what was sent last', async () => {
  await orderSlowPicture('quit');
  sendDraft('quit');
  // The draft was sent without waiting, so its answer can arrive first. That one is an object,
  // while the question is a string: an object means that the question is still to be read.
  let { answer } = await ask('quit');
  // The draft may be kept before the question comes.
  if (typeof answer === 'object') ({ answer } = await nextAnswer());
  expect(answer).toBe('A generation is still running');
  await expectOrderlyEnd(1);
});

test('so does Windows when it shuts down, which tells only the windows', async () => {
  startShell();
  await signUp('grace@example.com');
  sendDraft('shut-down');
  // No picture is being made here, so no question is expected, and the end of the process is the
  // only sign to wait for.
  tell('shut-down');
  await expectOrderlyEnd(2);

  startShell();
  await signUp('joan@example.com');
  await orderSlowPicture('shut-down');
  expect(await ask('shut-down')).toEqual({ answer: 'A generation is still running' });
  await expectOrderlyEnd(2);
});

test('a window that could do nothing gives way to the one that says why', async () => {
  // Nothing exists at this path, so the backend cannot start from it.
  startShell({ MORLAVEX_BACKEND_RUNTIME: join(profile.folder, 'none') });
  const titles = async () =>
    ((await ask('windows')).answer as { title: string }[]).map(({ title }) => title);
  // Polled because the first window may still be there at the start. The exact list also requires
  // that it is gone once the error window shows.
  await expect.poll(titles).toEqual(['Morlavex Dev Startup Error']);
});

/**
 * Leaves one picture unfinished. The gateway is told to stall before the order goes out, and the
 * poll waits until the order has arrived there, so that what follows meets a running job. The
 * prompt also serves as the job's id and as what is counted, so each call needs a new one: a
 * repeated prompt would make the count 2.
 */
async function orderSlowPicture(prompt: string) {
  const route = 'POST /v1/images/generations';
  const fault = JSON.stringify({ route, stall: true });
  await fetch(`${profile.gateway.url}/sandbox/faults`, { method: 'POST', body: fault });
  const picture = { imageModel: 'morlavex-nano-banana-2', prompt, jobId: prompt };
  tell('image-generation', { ...picture, nodeId: 'node', workflowId: 'harbour' });
  await expect.poll(() => submissions(profile, prompt)).toBe(1);
}
