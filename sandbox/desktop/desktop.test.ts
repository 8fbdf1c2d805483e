/*
 * Runs the fixture application in a child process and examines it from two sides: through the JSON
 * lines that it prints, and through Playwright, connected to the DevTools port of its browser. The
 * tests share one shell, page and profile, so their order matters: the crash test leaves the page
 * dead, and the test after it kills that shell and starts a new one. The final cases put small
 * scripts in the browser's place.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

const folder = mkdtempSync(join(tmpdir(), 'stand-in-'));
/**
 * Must match the folder that `freeProfile` in `chromium.ts` picks first, since the port file and
 * the lock are read from it.
 */
const profile = join(folder, 'stand-in-fixture/browser');
const preparedAnswers = join(folder, 'dialogs');
const untilSoon = { timeout: 30_000, interval: 50 };

let shell: Shell;
let browser: Browser;
let page: Page;
let website: Server;

type Shell = ReturnType<typeof startShell>;

const program = [
  '--import',
  join(import.meta.dirname, 'register.js'),
  join(import.meta.dirname, 'fixture/main.ts'),
];

function startShell(...args: string[]) {
  // The configuration folder is the same for each shell started here, so a second launch meets the
  // first instance, and a restart meets the profile of the killed one.
  const child: ChildProcess = spawn(process.execPath, [...program, ...args], {
    env: {
      ...process.env,
      XDG_CONFIG_HOME: folder,
      MORLAVEX_SANDBOX_DEBUG_PORT: '0',
      MORLAVEX_SANDBOX_DIALOGS: preparedAnswers,
    },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let output = '';
  child.stdout?.setEncoding('utf8').on('data', (text) => {
    output += text;
  });
  // Parses the whole output anew. A line that has arrived only in part makes `JSON.parse` throw,
  // which `reported` survives because it tries again.
  const reports = () =>
    output
      .split('\n')
      .filter(Boolean)
      .map((line) => JSON.parse(line));
  return {
    child,
    reports,
    // Searches everything since the shell's start, so a fact that was printed earlier passes at
    // once. The whole list must be equal, not just its first element.
    reported: (...facts: unknown[]) =>
      vi.waitFor(() => expect(reports()).toContainEqual(facts), untilSoon),
  };
}

async function connect() {
  const file = join(profile, 'DevToolsActivePort');
  await vi.waitFor(() => expect(existsSync(file)).toBe(true), untilSoon);
  // The browser writes the port on the first line and the path of its DevTools endpoint on the
  // second.
  const [port] = readFileSync(file, 'utf8').split('\n');
  browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const [context] = browser.contexts();
  const [first] = context?.pages() ?? [];
  if (!first) throw new Error('The window has no page');
  page = first;
}

beforeAll(async () => {
  website = createServer((_request, response) => {
    response.setHeader('Content-Type', 'text/html');
    response.end('<a href="stand-in://back?token=1">Back to the application</a>');
  }).listen(0, '127.0.0.1');
  shell = startShell();
  await shell.reported('ready');
  await connect();
});

afterAll(async () => {
  await browser?.close();
  // The browser isn't killed directly: it ends when the shell's end closes its debugging pipe.
  shell.child.kill('SIGKILL');
  website.close();
  // A browser that is still ending would write to its profile again.
  await vi.waitFor(() => expect(browserPid).toThrow(), untilSoon);
  rmSync(folder, { recursive: true });
});

/** Fails unless a running browser uses the profile. */
const browserPid = () => Number(readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1));

const inPage = (code: string) => page.evaluate(code);

const findPage = (ending: string) =>
  vi.waitFor(() => {
    const found = page
      .context()
      .pages()
      .find((other) => other.url().endsWith(ending));
    if (!found) throw new Error(`No page at ${ending}`);
    return found;
  }, untilSoon);

test('carries plain data across the bridge, and nothing else', async () => {
  // JSON alone couldn't carry the undefined property, the date, the bytes, the map with NaN or the
  // reference to itself. The key `$` has to come back as ordinary data too.
  expect(
    await inPage(`(async () => {
      const value = { none: undefined, when: new Date(5), bytes: new Uint8Array([1, 2]), map: new Map([[1, NaN]]), $: 'own' };
      value.self = value;
      const back = await bridge.invoke('echo', value);
      return ['none' in back, back.when.getTime(), back.bytes.join(), back.map.get(1), back.$, back.self === back];
    })()`),
  ).toEqual([true, 5, '1,2', Number.NaN, 'own', true]);
  expect(await inPage('bridge.greeting')).toBe('--greeting=hello');
  expect(await inPage('bridge.news()')).toEqual([{ loaded: true }]);
  expect(await inPage('[typeof leaked, typeof require, Object.isFrozen(bridge)]')).toEqual([
    'undefined',
    'undefined',
    true,
  ]);
  expect(await inPage(`bridge.invoke('sender')`)).toEqual([1, page.url(), null]);
});

test('a long message arrives whole, and before what is sent after it', async () => {
  // The character takes three bytes in UTF-8, so this message has 200,000 characters but 600,000
  // bytes.
  await inPage(`bridge.send('tell', '’'.repeat(200_000)); bridge.send('tell', 'after it')`);
  await shell.reported('after it', 'from its frame');
  const facts = shell.reports().map(([fact]) => fact);
  const place = facts.indexOf('’'.repeat(200_000));
  // Without this check a missing message would pass the next one, because `indexOf` gives -1 for
  // it.
  expect(place).toBeGreaterThanOrEqual(0);
  expect(place).toBeLessThan(facts.indexOf('after it'));
  // The other direction: a reply of 2,500,000 characters, with a short one requested while it is
  // under way.
  const isWhole = inPage(`(async () => {
    const [long, next] = await Promise.all([
      bridge.invoke('repeat', { text: 'wave ', times: 500_000 }),
      bridge.invoke('echo', 'after it'),
    ]);
    return long === 'wave '.repeat(500_000) && next === 'after it';
  })()`);
  expect(await isWhole).toBe(true);
});

test.each([
  [`bridge.invoke('fail')`, `Error invoking remote method 'fail': RangeError: too far`],
  [
    `bridge.invoke('none')`,
    `Error invoking remote method 'none': Error: No handler registered for 'none'`,
  ],
  [`bridge.invoke('echo', { run() {} })`, 'An object could not be cloned.'],
  ['bridge.requireFiles()', 'module not found: node:fs'],
])('%s fails with its text alone', async (call, message) => {
  // The error is caught inside the page, since Playwright would add its own text to one that
  // leaves `evaluate`. The empty list of keys shows that no further properties came along.
  const caught = `(async () => { try { await ${call} } catch (error) { return [error.message, Object.keys(error)] } })()`;
  expect(await inPage(caught)).toEqual([message, []]);
});

test('answers addresses of the custom scheme', async () => {
  const load = (attributes: string) => `new Promise((done) => {
    const image = new Image();
    Object.assign(image, ${attributes});
    image.onerror = () => done('refused');
    image.onload = () => {
      const canvas = document.createElement('canvas').getContext('2d');
      canvas.drawImage(image, 0, 0);
      try { done([image.src, canvas.getImageData(0, 0, 1, 1).data.length]); } catch { done('unreadable'); }
    };
  })`;
  const src = 'app://library/a%20b.png';
  // Without `crossOrigin` the image loads but taints the canvas, so reading its pixels throws.
  // With it, the single pixel gives four values: red, green, blue and alpha.
  expect(await inPage(load(`{ src: '${src}' }`))).toBe('unreadable');
  expect(await inPage(load(`{ crossOrigin: 'anonymous', src: '${src}' }`))).toEqual([src, 4]);
  // Both ends of a range count, so 10-12 asks for three bytes; each expected byte equals its
  // offset.
  expect(
    await inPage(`fetch('app://library/film', { headers: { Range: 'bytes=10-12' } })
      .then(async (response) => [response.status, [...new Uint8Array(await response.arrayBuffer())]])`),
  ).toEqual([206, [10, 11, 12]]);
});

test('a shortcut of the menu works unless the page takes it', async () => {
  await inPage('onkeydown = (event) => event.preventDefault()');
  await page.keyboard.press('Control+s');
  // An event that must not happen can't be waited for, so the shortcut gets a fixed time in which
  // to appear.
  await wait(200);
  expect(shell.reports()).not.toContainEqual(['save']);
  // Replaces the handler above. Stopping propagation hides the key from later listeners but
  // doesn't prevent the default action, so the shortcut still has to work.
  await inPage('onkeydown = (event) => event.stopImmediatePropagation()');
  await page.keyboard.press('Control+s');
  await shell.reported('save');
});

test('the application decides where its page goes', async () => {
  const address = page.url();
  await page.click('#away');
  await shell.reported('will-navigate', address.replace('page.html', 'other.html'));
  await page.click('#new-window');
  await shell.reported('opens', 'https://example.invalid/');
  expect(page.url()).toBe(address);
  expect(await inPage('bridge.greeting')).toBe('--greeting=hello');
});

test('asks for a file in a window, or takes the answer that was prepared', async () => {
  const ask = `bridge.invoke('save-as', ${JSON.stringify(join(folder, 'a.png'))})`;
  // The first question uses up this only line. The file is then empty, so the second question
  // opens a real dialog.
  writeFileSync(preparedAnswers, '{"filePath":"/prepared.png"}\n');
  expect(await inPage(ask)).toEqual({ canceled: false, filePath: '/prepared.png' });

  const answer = inPage(ask);
  const chooser = await findPage('dialog.html');
  // Events of its window aren't received during this time.
  await inPage(`onkeydown = ({ key }) => bridge.send('tell', key)`);
  await page.keyboard.press('a');
  await chooser.getByLabel('File name').fill('b.png');
  await chooser.getByRole('button', { name: 'Save' }).click();
  expect(await answer).toEqual({ canceled: false, filePath: join(folder, 'b.png') });
  // `b` is pressed after `a`, so its arrival shows that enough time has passed to notice an `a`
  // that got through.
  await page.keyboard.press('b');
  await shell.reported('b', 'from its frame');
  expect(shell.reports()).not.toContainEqual(['a', 'from its frame']);
});

test('writes several formats to the clipboard at once', async () => {
  const copied = await inPage(
    `bridge.invoke('copy', { 'text/plain': 'Größe', 'text/html': '<b>Größe</b>' })`,
  );
  // The order of the formats is left open. The letters outside ASCII would come back changed if
  // bytes and text were mixed up on the way.
  expect(copied).toEqual([expect.arrayContaining(['text/plain', 'text/html']), 'Größe']);
});

test('a second launch and a link from outside reach the first instance', async () => {
  const second = startShell('--again');
  // The event gives the exit code and the signal: the second launch ends by itself, and it prints
  // nothing.
  expect(await once(second.child, 'exit')).toEqual([0, null]);
  expect(second.reports()).toEqual([]);
  await shell.reported('second-instance', '--again');

  const { port } = website.address() as AddressInfo;
  await inPage(`bridge.send('open-outside', 'http://127.0.0.1:${port}/')`);
  const outside = await findPage(`:${port}/`);
  await outside.click('a');
  await shell.reported('second-instance', 'stand-in://back?token=1');
  await outside.close();
});

test('tells when the process of the page is gone', async () => {
  const session = await page.context().newCDPSession(page);
  // The crash can make this command fail, and a rejection that nobody handles would fail the run.
  session.send('Page.crash').catch(() => {});
  await shell.reported('gone', 'crashed');
});

test('a killed shell takes its browser along, and the next one starts', async () => {
  // Read before the kill, while the lock still exists. It is a symbolic link whose target ends in
  // the process id: `host-4321` gives 4321.
  const pid = browserPid();
  shell.child.kill('SIGKILL');
  // Signal 0 sends nothing; the call throws once no process has this id.
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow(), untilSoon);

  shell = startShell();
  await shell.reported('ready');
  await connect();
  await inPage(`onpagehide = () => bridge.send('tell', 'last words')`);
  await page.close({ runBeforeUnload: true });
  // Messages of a page that is being left still arrive, but its frame is gone.
  await shell.reported('last words', null);
  await shell.reported('window-all-closed');
  // Waiting for `exit` after it has been emitted would never end, so a code that is already set is
  // used as it is.
  if (shell.child.exitCode === null) await once(shell.child, 'exit');
  expect(shell.child.exitCode).toBe(0);
});

// Descriptor 4 is the pipe on which `launch` receives answers, each ended by a zero byte, and id 1
// belongs to its first command. `exec` puts `sleep` in the script's own process, so the kill in
// `launch` reaches it.
test.each([
  {
    browser: 'has no sandbox',
    script: 'echo "No usable sandbox! Try using --no-sandbox." >&2',
    reason: 'No usable sandbox! Try using npm start -- --no-sandbox.',
  },
  {
    browser: 'refuses a command, and runs on',
    script: `printf '{"id":1,"error":{"message":"Not allowed"}}\\0' >&4; exec sleep 600`,
    reason: 'Target.setDiscoverTargets: Not allowed',
  },
])('a browser that $browser says why it opens no window', ({ script, reason }) => {
  const browser = join(folder, 'browser');
  writeFileSync(browser, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  const env = { ...process.env, XDG_CONFIG_HOME: join(folder, 'new'), MORLAVEX_BROWSER: browser };
  const { stderr, status } = spawnSync(process.execPath, program, { env, encoding: 'utf8' });
  expect(stderr).toContain(reason);
  expect(status).toBe(1);
});
