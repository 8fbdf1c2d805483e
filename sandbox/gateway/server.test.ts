/*
 * Tests the gateway over HTTP, with local servers for it and for the cloud, started anew for each
 * test. Both use one data folder: an account made at the cloud gets keys there, and the gateway
 * accepts them. Helpers send requests with the account's keys or through the cloud's relays, and
 * unpack pictures, clips and streamed chat for the checks. Routes under /sandbox prepare replies
 * and disturbances and list the requests. The interaction test also needs ffmpeg on the path.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startCloud } from '../cloud/server.ts';
import { startGateway } from './server.ts';

const IMAGE = 'morlavex/vertex/nano-banana-2';
const VIDEO = 'morlavex/vertex/veo-3.1-lite';
const OMNI = 'morlavex/vertex/gemini-omni-1.1';
const CHAT = 'morlavex/vertex/gemini-3.6-flash';

let dataDir: string;
let gateway: Awaited<ReturnType<typeof startGateway>>;
let cloud: Awaited<ReturnType<typeof startCloud>>;
let ada: Awaited<ReturnType<typeof signUp>>;

// The cloud needs the gateway's address and the sign-up needs the cloud, so the order is fixed.
beforeEach(async () => {
  dataDir = mkdtempSync(join(tmpdir(), 'sandbox-gateway-'));
  gateway = await startGateway({ dataDir });
  cloud = await startCloud({ dataDir, gatewayUrl: gateway.url });
  ada = await signUp('ada@example.com');
});
// The folder goes last, since both servers work in it. rmSync tries again on errors such as EBUSY
// or ENOTEMPTY. A test that restarts the gateway must store it in the variable, or the new one
// stays open.
afterEach(async () => {
  await cloud.close();
  await gateway.close();
  rmSync(dataDir, { recursive: true, maxRetries: 5 });
});

/**
 * A form goes to fetch as it is, which then sets the multipart type with its boundary; turned into
 * JSON it would lose its fields.
 */
const post = (url: string, token: string, body: object) =>
  fetch(url, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}` },
    body: body instanceof FormData ? body : JSON.stringify(body),
  });

/**
 * Makes an account and then opens its session. The idToken is for the cloud's own routes, and the
 * three keys are for the gateway.
 */
async function signUp(email: string) {
  const identity = `${cloud.url}/identitytoolkit.googleapis.com/v1/accounts:signUp`;
  const { idToken } = (await (await post(identity, '', { email, password: 'secret' })).json()) as {
    idToken: string;
  };
  const session = await post(`${cloud.url}/managed/provider/session`, idToken, {});
  const { managedProvider } = (await session.json()) as {
    managedProvider: { credentials: Record<'chat' | 'media' | 'reve', { apiKey: string }> };
  };
  const { chat, media, reve } = managedProvider.credentials;
  return { idToken, chat: chat.apiKey, media: media.apiKey, reve: reve.apiKey };
}

async function pictures(response: Response) {
  const { data } = (await response.json()) as { data: { b64_json: string }[] };
  return data.map(({ b64_json }) => Buffer.from(b64_json, 'base64'));
}
const generate = (body: object, key = ada.media) =>
  post(`${gateway.url}/v1/images/generations`, key, { model: IMAGE, ...body });

const requests = async () =>
  (await fetch(`${gateway.url}/sandbox/requests`)).json() as Promise<
    { route: string; status: number; notes: object }[]
  >;

// The long sides are the multiples of 16 nearest to the ratio: 768 × 16 / 9 is 1365.3 and gives
// 1360, and 1536 × 16 / 9 is 2730.7 and gives 2736. JSON drops the undefined fields, so the first
// row tests the defaults.
test.each([
  { aspect_ratio: undefined, image_size: undefined, size: [1024, 1024] },
  { aspect_ratio: '16:9', image_size: '1K', size: [1360, 768] },
  { aspect_ratio: '9:16', image_size: '2K', size: [1536, 2736] },
])('draws $aspect_ratio in $image_size', async ({ size, ...shape }) => {
  // SVG text needs angle brackets and ampersands escaped, and XML allows neither this control
  // character nor half a surrogate pair, so a prompt put in as it stands would break the drawing.
  const [picture] = await pictures(await generate({ prompt: 'a <fox> \u0007 & \ud83e', ...shape }));
  const { format, width, height } = await sharp(picture).metadata();
  expect({ format, size: [width, height] }).toEqual({ format: 'png', size });
});

test('the same words give another picture each time', async () => {
  const order = { prompt: 'a pier', image_size: '512' };
  const made = [await generate({ ...order, n: 2 }), await generate(order)].map(pictures);
  // A Set compares buffers by identity, so they become text first. Two pictures of one request and
  // one of another make three.
  const different = new Set((await Promise.all(made)).flat().map((one) => one.toString('base64')));
  expect(different.size).toBe(3);
});

test('the image tools cut out, enlarge and extend; an edit shows its inputs', async () => {
  const source = await sharp({ create: { width: 120, height: 80, channels: 3, background: 'red' } })
    .png()
    .toBuffer();
  const edit = async (key: string, fields: Record<string, string>) => {
    const form = new FormData();
    for (const [name, value] of Object.entries(fields)) form.set(name, value);
    form.set('image', new Blob([new Uint8Array(source)], { type: 'image/png' }), 'image.png');
    const [picture] = await pictures(await post(`${gateway.url}/v1/images/edits`, key, form));
    const { data, info } = await sharp(picture)
      .ensureAlpha()
      .raw()
      .toBuffer({ resolveWithObject: true });
    // With alpha ensured, a pixel has four bytes: in 120 by 80, the middle one starts at 4 × (120
    // × 40 + 60) = 19440.
    const middle = 4 * (info.width * Math.floor(info.height / 2) + Math.floor(info.width / 2));
    return {
      size: [info.width, info.height],
      corner: data[3],
      middle: [...data.subarray(middle, middle + 3)],
    };
  };
  const red = [255, 0, 0];
  expect(await edit(ada.reve, { model: 'fal-remove-background' })).toEqual({
    size: [120, 80],
    corner: 0,
    middle: red,
  });
  expect(await edit(ada.reve, { model: 'fal-upscale-crisp' })).toMatchObject({ size: [240, 160] });
  // At 3:1 the height of 80 stays and the width grows to 240; red in the middle shows that the
  // source is still there.
  const wide = { model: 'fal-outpaint-bria', target_aspect_ratio: '3:1' };
  expect(await edit(ada.reve, wide)).toMatchObject({ size: [240, 80], middle: red });
  const sized = { model: IMAGE, prompt: 'again', size: '1024x1024' };
  expect(await edit(ada.media, sized)).toMatchObject({ size: [1024, 1024], middle: red });
});

test('a key opens its own models only, and a repaired key closes the old one', async () => {
  expect((await generate({ prompt: 'x' }, 'sk-foreign')).status).toBe(401);
  const refused = await generate({ prompt: 'x' }, ada.chat);
  expect(refused.status).toBe(403);
  expect(await refused.text()).toContain('key_model_access_denied');

  // The header has the cloud replace the media key. ada.media still holds the old one, so the next
  // request must fail.
  await fetch(`${cloud.url}/managed/provider/session`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${ada.idToken}`, 'X-Morlavex-Repair-Managed-Key': 'media' },
  });
  expect((await generate({ prompt: 'x' })).status).toBe(401);
});

test('a submission whose answer is cut off has still arrived', async () => {
  const route = 'POST /v1/images/generations';
  await post(`${gateway.url}/sandbox/faults`, '', { route, cut: true });
  await expect(generate({ prompt: 'paid once' }).then((answer) => answer.json())).rejects.toThrow();
  const notes = { user: 'ada@example.com', model: IMAGE, prompt: 'paid once' };
  // The full list is compared: the order arrived with status 200, exactly once, and the call to
  // /sandbox/faults isn't listed.
  expect(await requests()).toEqual([{ route, status: 200, notes }]);
});

test('an account’s video is made through the relay, also over a restart of the gateway', async () => {
  const relay = (name: string, body: object, token = ada.idToken) =>
    post(`${cloud.url}/managed/media/video/${name}`, token, body);
  const order = { model: VIDEO, prompt: 'waves', seconds: 4, size: '1280x720' };
  const created = await relay('create', order);
  const { id } = (await created.json()) as { id: string };
  const deployment = created.headers.get('x-litellm-model-id');
  // The id from create names the model's alias, but a task is found only under its deployment, so
  // this gives 404.
  expect((await relay('status', { taskId: id })).status).toBe(404);
  const named = atob(id.slice('video_'.length)).replace(/model_id:[^;]*/, `model_id:${deployment}`);
  const taskId = `video_${btoa(named)}`;

  // The cloud still holds the first address, so the new gateway takes the same port. It finds the
  // clip through the same data folder.
  const { port } = new URL(gateway.url);
  await gateway.close();
  gateway = await startGateway({ dataDir, port: Number(port) });

  const status = async () =>
    ((await (await relay('status', { taskId })).json()) as { status: string }).status;
  await expect.poll(status).toBe('completed');
  const file = await relay('content', { taskId });
  expect(file.headers.get('content-type')).toBe('video/mp4');
  // Bytes 4 to 7 of an MP4 name the type of its first box.
  expect(Buffer.from(await file.arrayBuffer()).toString('latin1', 4, 8)).toBe('ftyp');

  // Another account gets the same 404 as for a missing video, so the answer doesn't reveal the
  // task.
  const eve = await signUp('eve@example.com');
  expect((await relay('status', { taskId }, eve.idToken)).status).toBe(404);
  expect((await relay('create', order, 'nobody')).status).toBe(401);
});

test('an interaction begins with the given picture, answers the clip inline, and changes it in its own shape', async () => {
  const source = await sharp({ create: { width: 64, height: 64, channels: 3, background: 'red' } })
    .jpeg()
    .toBuffer();
  const relay = async (name: string, body: object) =>
    (
      await post(`${cloud.url}/managed/media/interactions/${name}`, ada.idToken, body)
    ).json() as Promise<{
      id: string;
      status: string;
      steps: { type: string; content: { type: string; data: string }[] }[];
    }>;
  // Takes one clip through its whole life: order, wait, read, and measure the first frame. The
  // shape is spread last, so it can replace the resolution too.
  const film = async (task: string, input: object, shape: object) => {
    const { id } = await relay('create', {
      model: OMNI,
      input: [input, { type: 'text', text: 'let it move' }],
      response_format: [{ type: 'video', delivery: 'inline', resolution: '360p', ...shape }],
      generation_config: { video_config: { task } },
    });
    const look = () => relay('status', { interactionId: id });
    await expect.poll(async () => (await look()).status, { timeout: 10_000 }).toBe('completed');
    const { steps } = await look();
    expect(steps).toMatchObject([{ type: 'model_output', content: [{ type: 'video' }] }]);
    const { data } = steps[0]!.content[0]!;
    const file = join(dataDir, `${task}.mp4`);
    writeFileSync(file, Buffer.from(data, 'base64'));
    // sharp doesn't read MP4, so ffmpeg saves the first frame as a picture. The task in the name
    // keeps the two clips apart, as ffmpeg doesn't overwrite a file unasked.
    execFileSync('ffmpeg', ['-v', 'error', '-i', file, '-frames:v', '1', `${file}.png`]);
    const { width, height } = await sharp(`${file}.png`).metadata();
    return { data, size: { width, height } };
  };
  const picture = { type: 'image', mime_type: 'image/jpeg', data: source.toString('base64') };
  const made = await film('image_to_video', picture, { aspect_ratio: '9:16', duration: '3s' });
  expect(made.size).toEqual({ width: 360, height: 640 });
  const clip = { type: 'video', mime_type: 'video/mp4', data: made.data };
  // The edit gives no aspect_ratio, which by itself would mean 640 by 360; the upright size has to
  // come from the clip.
  expect((await film('edit', clip, {})).size).toEqual(made.size);
});

const TOOLS = ['createNodes', 'queueNodes'].map((name) => ({
  type: 'function',
  function: { name },
}));

/** Joins the text and the tool calls of a streamed answer, as a client does. */
async function chat(messages: object[], fields: object = {}) {
  const body = { model: CHAT, stream: true, messages, tools: TOOLS, ...fields };
  const answer = await (await post(`${gateway.url}/chat/completions`, ada.chat, body)).text();
  const events = answer.split('\n\n').filter(Boolean);
  expect(events.pop()).toBe('data: [DONE]');
  let text = '';
  const calls: { id: string; function: { name: string; arguments: string } }[] = [];
  for (const event of events) {
    const [choice] = JSON.parse(event.slice('data: '.length)).choices;
    text += choice.delta.content ?? '';
    for (const { index, ...call } of choice.delta.tool_calls ?? []) {
      // The first piece of a call has its id and name; later ones only carry more of the arguments
      // and find their call by index.
      if (call.id) calls[index] = call;
      else calls[index]!.function.arguments += call.function.arguments;
    }
  }
  return { text, calls };
}

test('the assistant makes a node, starts it and says so', async () => {
  const messages: object[] = [{ role: 'user', content: 'A picture of a fox' }];
  const called: string[] = [];
  // Plays the client: each call gets a result with its id, until an answer comes without calls.
  for (;;) {
    const { text, calls } = await chat(messages);
    if (!calls.length) {
      expect(text).toContain('Your picture is on the canvas');
      break;
    }
    called.push(...calls.map((call) => call.function.name));
    for (const call of calls) expect(() => JSON.parse(call.function.arguments)).not.toThrow();
    messages.push({ role: 'assistant', content: null, tool_calls: calls });
    for (const { id } of calls)
      messages.push({ role: 'tool', tool_call_id: id, content: '{"ok":true}' });
  }
  expect(called).toEqual(['createNodes', 'queueNodes']);

  messages.push({ role: 'assistant', content: 'Done' }, { role: 'user', content: 'Thank you' });
  expect((await chat(messages)).text).toContain('sandbox');
});

test('a forced tool is called with an input of its schema', async () => {
  const parameters = {
    type: 'object',
    properties: {
      skillId: { type: 'string', enum: ['craft', 'skill-index'] },
      why: { type: 'string' },
    },
    required: ['skillId'],
  };
  const { calls } = await chat([{ role: 'user', content: 'hello' }], {
    tools: [{ type: 'function', function: { name: 'loadSkill', parameters } }],
    tool_choice: { type: 'function', function: { name: 'loadSkill' } },
  });
  // The exact text shows that the optional why is left out.
  expect(calls[0]?.function).toEqual({ name: 'loadSkill', arguments: '{"skillId":"skill-index"}' });
});

test('prepared replies come first, and a stream can stall', async () => {
  const replies = [{ text: 'As told.' }, { text: 'one two three four five' }];
  // The first chat takes one reply; the second is there for the stream that stalls.
  await post(`${gateway.url}/sandbox/replies`, '', { replies });
  expect((await chat([{ role: 'user', content: 'A picture' }])).text).toBe('As told.');

  await post(`${gateway.url}/sandbox/faults`, '', { route: 'POST /chat/completions', stall: true });
  const answer = chat([{ role: 'user', content: 'A picture' }]);
  // The stalled answer is still open when afterEach closes the gateway. Without a handler, its
  // failure would count as an unhandled rejection.
  answer.catch(() => {});
  expect(await Promise.race([answer, wait(400, 'silence')])).toBe('silence');
});
