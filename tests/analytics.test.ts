/*
 * Runs the application against a local HTTP server that stands in for the analytics service, and
 * checks what arrives there. Before each test the lists are emptied, the server is started and a
 * profile is made that points to it, in this order because the profile needs the port. A test that
 * wants analytics puts a token into the profile before it starts the application. From then on the
 * server fills the shared lists, and the tests poll them, since events arrive in their own time.
 */
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { gunzipSync } from 'node:zlib';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { addCard } from './kit/add-card.ts';
import {
  type Application,
  createProfile,
  type Profile,
  type ProfileOptions,
  signUp,
  startApplication,
} from './kit/application.ts';

interface SentEvent {
  event: string;
  distinct_id?: string;
  properties: { $snapshot_data?: { data: unknown }[]; [name: string]: unknown };
}

let collector: Server;
let requests: string[];
let events: SentEvent[];
let profile: Profile;
let application: Application | undefined;

beforeEach(async () => {
  requests = [];
  events = [];
  collector = createServer(async (request, response) => {
    requests.push(request.url!);
    const sent = await buffer(request);
    if (sent.length > 0) {
      // Compressed bodies are known by the first byte of the gzip format, so packed and plain ones
      // can arrive at the same address.
      const text = (sent[0] === 0x1f ? gunzipSync(sent) : sent).toString();
      // A page that goes sends its last events written in this way.
      const body = JSON.parse(/^[[{]/.test(text) ? text : atob(text));
      // Three shapes end up as single events: { batch: [a, b] } adds two, while [a] and a alone
      // add one each.
      events.push(...(body.batch ?? [body].flat()));
    }
    // The page calls another origin, so its origin and the headers it asks for are sent back as
    // allowed. A preflight request has no body and skips the parsing above.
    const { origin = '*', 'access-control-request-headers': headers = '*' } = request.headers;
    response.writeHead(200, {
      'Access-Control-Allow-Origin': origin,
      'Access-Control-Allow-Headers': headers,
      'Content-Type': 'application/json',
    });
    // What the service answers for a project that records sessions.
    response.end(JSON.stringify({ sessionRecording: { endpoint: '/s/' }, heatmaps: true }));
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  // prepareProfile reads it right after.
  await once(collector, 'listening');
  await prepareProfile();
});

async function prepareProfile(options?: ProfileOptions) {
  profile = await createProfile(options);
  const { port } = collector.address() as AddressInfo;
  profile.env.POSTHOG_API_URL = `http://127.0.0.1:${port}`;
}

afterEach(async () => {
  // The application is killed before its profile is removed, so that it no longer uses the files.
  // It is undefined if no test has started one yet.
  await application?.stop('SIGKILL');
  await profile.remove();
  // Closing the server by itself does not end connections that are still in use, so these are cut
  // first.
  collector.closeAllConnections();
  collector.close();
});

/** Everything that the recording of the window holds so far, unpacked. */
const recording = () =>
  events
    .flatMap(({ properties }) => properties.$snapshot_data ?? [])
    .map(({ data }) => unpack(data))
    .join('\n');

/**
 * Walks through nested data and joins all values as text. A packed part is a string with one
 * character per byte, hence latin1 on the way back to bytes.
 */
function unpack(data: unknown): string {
  if (typeof data === 'string' && data.startsWith('\u001f')) {
    return gunzipSync(Buffer.from(data, 'latin1')).toString();
  }
  // Null has to be caught here, since its typeof is 'object' and Object.values would throw on it.
  if (data === null || typeof data !== 'object') return String(data);
  return Object.values(data).map(unpack).join('\n');
}

const isSdkThere = (window: Application['window']) => window.evaluate('"posthog" in window');

test('a project of the analytics service learns who works, and none of their words', async () => {
  profile.env.POSTHOG_API_KEY = 'token-of-the-project';
  application = await startApplication(profile);
  const { window } = application;
  await signUp(window, 'ada@example.com');
  // The secret words are typed only once the SDK is in the page. Otherwise their absence from the
  // recording would prove nothing.
  await expect.poll(() => isSdkThere(window)).toBe(true);
  await window.getByTestId('topbar-title').dblclick();
  await window.getByTestId('topbar-title-input').fill('Secret lanterns');
  await window.keyboard.press('Enter');
  await addCard(window, { y: 260, prompt: 'A secret fox' });
  await window.getByTestId('account-button').click();
  await window.getByTestId('account-email').getByText('ada').waitFor();
  // Marks the end of the recording. The test id of this element is expected to arrive, while its
  // title and text must not.
  await window.evaluate(`document.body.insertAdjacentHTML('beforeend',
    '<p data-testid="the-end" title="secret">secret</p>')`);
  await expect.poll(() => recording()).toContain('the-end');
  const sent = recording() + JSON.stringify(events);
  // Looks for the secret words and for the folder of the project on this computer. The characters
  // matched around them show in a failure where the words came from.
  const traces = [/secret.{9}/gi, new RegExp(`.{30}${join(import.meta.dirname, '..')}.{30}`, 'g')];
  expect(traces.flatMap((trace) => sent.match(trace) ?? [])).toEqual([]);

  // The address may be part of the event that identifies the person, and of no other.
  const withAddress = events.filter((event) => JSON.stringify(event).includes('ada@example.com'));
  expect(new Set(withAddress.map(({ event }) => event))).toEqual(new Set(['$identify']));
  expect(events.map(({ event }) => event)).toContain('product.signed_in');
});

test('the way of a newcomer is told step by step, and no step twice', async () => {
  // The profile from beforeEach is removed here because the variable is about to be overwritten,
  // and afterEach removes just the one it then holds.
  await profile.remove();
  await prepareProfile({ isNewcomer: true });
  profile.env.POSTHOG_API_KEY = 'token-of-the-project';
  application = await startApplication(profile);
  await signUp(application.window);
  const card = () => application!.window.getByTestId('onboarding-coachmark');
  await card().getByText('Make your first AI shot').waitFor();
  // Opening the account hides the card and Escape brings it back. The welcome step must not be
  // reported again for this, so the final list holds it once.
  await application.window.getByTestId('account-button').click();
  await card().waitFor({ state: 'detached' });
  await application.window.keyboard.press('Escape');
  await card().getByRole('button', { name: 'Start', exact: true }).click();
  await card().getByText('Add an Image node').waitFor();
  const told = () =>
    events
      .filter(({ event }) => event === 'product.onboarding')
      .map(({ properties }) => [properties.action, properties.step, properties.step_index]);
  const seen = ['step_viewed', 'image_node_created', 1];
  await expect.poll(told).toContainEqual(seen);

  // The second start uses the same profile, so the tutorial goes on at the step where it was left.
  await application.stop();
  application = await startApplication(profile);
  await card().getByText('Add an Image node').waitFor();
  await card().getByRole('button', { name: 'Exit tutorial' }).click();
  // The step with index 1 stands here twice because each of the two starts shows it once. The
  // comparison is exact, so any further onboarding event would fail it.
  await expect
    .poll(told)
    .toEqual([
      ['step_viewed', 'welcome', 0],
      ['started', undefined, undefined],
      seen,
      seen,
      ['dropped_off', 'image_node_created', 1],
    ]);
});

test('without a token nothing is loaded and nothing sent', async () => {
  application = await startApplication(profile);
  const { window } = application;
  await signUp(window);
  // That nothing happens cannot be polled for, so the application gets one second in which it
  // could send something.
  await window.waitForTimeout(1000);
  expect(await isSdkThere(window)).toBe(false);
  // The server notes the address of a request before it reads the body, so even a request without
  // events would show up here.
  expect(requests).toEqual([]);
});
