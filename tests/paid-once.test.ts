import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as pause } from 'node:timers/promises';
import { fileTypeFromFile } from 'file-type';
import sharp from 'sharp';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { GenerationStatus } from '../shared/generation-answers.ts';
import { startWorld, TASK_ENDED } from './paid-once-world.ts';
import { createRandom } from './random.ts';
import { Shell } from './shell.ts';

// Drawing hundreds of pictures would keep the machine busy for minutes.
vi.mock('../sandbox/gateway/pictures.ts', async (importOriginal) => {
  const picture = await sharp({
    create: { width: 16, height: 16, channels: 3, background: 'teal' },
  })
    .png()
    .toBuffer();
  const draw = async () => picture;
  const drawn = { drawPicture: draw, drawScene: draw, drawCaption: draw };
  return { ...(await importOriginal<object>()), ...drawn };
});

/**
 * People make pictures and clips with every service while processes are killed, connections break
 * and services fail. `PAID_ONCE_ROUNDS` asks for more than one round, and `PAID_ONCE_SEED` repeats
 * the troubles of one that failed.
 */
const ROUNDS = Number(process.env.PAID_ONCE_ROUNDS) || 1;
const SEED = Number(process.env.PAID_ONCE_SEED) || Math.trunc(Math.random() * 1e6);
const NODES = 40;
const GENERATIONS = 200;
const TROUBLE_MS = 14_000;
const LONGEST_WAIT_MS = 90_000;

const MODELS = [
  { type: 'image', model: 'fal-nano-banana-pro' },
  { type: 'image', model: 'gpt-image-2' },
  { type: 'image', model: 'grok-imagine-image-2.0' },
  { type: 'image', model: 'gemini-flash', resolution: '0.5K' },
  { type: 'image', model: 'morlavex-nano-banana-2', resolution: '512' },
  { type: 'video', model: 'fal-wan-3', resolution: '480p' },
  { type: 'video', model: 'veo-3.1-lite' },
  { type: 'video', model: 'gemini-omni', resolution: '360p' },
  { type: 'video', model: 'grok-imagine-video-1.5', resolution: '480p' },
  { type: 'video', model: 'morlavex-veo-3.1-lite' },
  { type: 'video', model: 'morlavex-gemini-omni-1.1', resolution: '360p' },
];

const KEYS = {
  FAL_API_KEY: 'secret-of-fal-4711',
  GEMINI_API_KEY: 'secret-of-gemini-4711',
  OPENAI_API_KEY: 'sk-secret-of-openai-4711',
  XAI_API_KEY: 'secret-of-xai-4711',
};

/** Sentences that end a request, but not the generation. */
const GOES_ON = /already running for this node|stopped waiting|exited before ready/;

/** What a person reads who may have paid for nothing. */
const LOST_MONEY = new RegExp(`may have been charged|${TASK_ENDED}`);
const TECHNICAL = /fetch failed|terminated|[A-Z]{5}|undefined|\[object|TypeError|<html/;

interface Generation {
  name: string;
  type: string;
  model: string;
  resultUrl?: string;
  failure?: string;
}

test.each(Array.from({ length: ROUNDS }, (_, round) => SEED + round))(
  'everything is paid for once and reaches the library (seed %i)',
  async (seed) => {
    const random = createRandom(seed);
    const folder = mkdtempSync(join(tmpdir(), 'paid-once-'));
    const library = join(folder, 'library');
    for (const name of ['images', 'videos', 'audios']) {
      mkdirSync(join(library, name), { recursive: true });
    }
    const world = await startWorld(folder, KEYS);
    let output = '';
    let shell = startShell();
    let signedIn = signIn();
    onTestFinished(async () => {
      await shell.kill();
      await world.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    });

    function startShell() {
      return new Shell({
        userDataFolder: folder,
        environment: {
          ...{ PATH: process.env.PATH, HOME: folder, ...KEYS, ...world.settings },
          MORLAVEX_GENERATION_RECOVERY_INTERVAL_MS: '5000',
        },
        onOutput: (text) => {
          output += text;
        },
      });
    }
    /** As often as the busy stand-in needs. */
    async function signIn(): Promise<void> {
      const answer = await shell.ask('sign-in-exchange', { idToken: world.idToken });
      if (answer?.ok && 'user' in (answer.value as object)) return;
      if (answer) return signIn();
    }

    const counts = { repeats: 0, shellKills: 0, backendKills: 0, troubles: 0 };
    const end = Date.now() + TROUBLE_MS;
    const lastStart = end + 6000;
    const isTroubled = () => Date.now() < end;
    const generations: Generation[] = [];
    const sentences = new Set<string>();

    /** Presses Generate on one node again and again. */
    async function pressAgain(nodeId: string) {
      while (Date.now() < lastStart && generations.length < GENERATIONS) {
        const choice = random.pick(MODELS);
        const name = `job-${generations.length}.`;
        const generation: Generation = { name, ...choice };
        generations.push(generation);
        const { type, model, resolution } = choice;
        await bring(generation, {
          ...{ jobId: name, nodeId, workflowId: 'flow', prompt: `A fox for ${name}` },
          ...{ [`${type}Model`]: model, resolution, aspectRatio: '1:1', duration: 3 },
        });
      }
    }

    /** Asks for a generation until it has come to its end, as often as that takes. */
    async function bring(generation: Generation, request: Record<string, unknown>) {
      const message = `${generation.type}-generation`;
      const giveUpAt = end + LONGEST_WAIT_MS;
      while (Date.now() < giveUpAt) {
        await signedIn;
        const isTwin = random.chance(0.1);
        if (isTwin) void shell.ask(message, request);
        const envelope = await shell.ask(message, request);
        if (!envelope || isTwin) {
          counts.repeats += 1;
          await pause(50);
          continue;
        }
        const answer = envelope.ok ? (envelope.value as GenerationStatus) : undefined;
        if (answer && answer.status !== 'pending') {
          generation.resultUrl = answer.resultUrl;
          generation.failure = undefined;
          return;
        }
        if (!envelope.ok) sentences.add(envelope.message);
        if (!envelope.ok && !GOES_ON.test(envelope.message)) {
          if (generation.failure === envelope.message) return;
          generation.failure = envelope.message;
        }
        await pause(random.between(100, 800));
        const { nodeId, workflowId } = request;
        await shell.ask('generation-status', { nodeId, workflowId });
        counts.repeats += 1;
      }
      generation.failure = 'It waits for ever';
    }

    async function kill() {
      while (isTroubled()) {
        await signedIn;
        // Killed before it is up, a backend on a busy machine would never get anything done.
        await shell.ask('backend-address', {});
        await pause(random.between(500, 4000));
        if (random.chance(0.5)) {
          if (shell.killBackend()) counts.backendKills += 1;
          continue;
        }
        await shell.kill();
        counts.shellKills += 1;
        shell = startShell();
        signedIn = signIn();
      }
    }

    async function trouble() {
      while (isTroubled()) {
        await pause(random.between(20, 150));
        await world.makeTrouble(random);
        counts.troubles += 1;
      }
      await world.calmDown();
    }

    const nodes = Array.from({ length: NODES }, (_, index) => pressAgain(`node-${index}`));
    await Promise.all([kill(), trouble(), ...nodes]);
    const orders = (await world.orders()).map(({ notes }) => JSON.stringify(notes));
    const results = await readLibrary(library);
    const accounts = generations.map((generation) => ({
      ...generation,
      ordered: orders.filter((notes) => notes.includes(generation.name)).length,
      saved: results.filter(({ prompt }) => prompt?.includes(generation.name)),
    }));
    const failures = accounts.flatMap(({ failure }) => failure ?? []);
    console.log(`Seed ${seed}, ${(Date.now() - end + TROUBLE_MS) / 1000} s:`, {
      ...counts,
      generations: generations.length,
      orders: orders.length,
      saved: results.length,
      failed: Object.fromEntries(
        [...Map.groupBy(failures, String)].map(([text, all]) => [text, all.length]),
      ),
    });

    const wrong = accounts.filter(({ ordered, saved, resultUrl, failure = '' }) =>
      resultUrl
        ? ordered !== 1 || saved.length !== 1 || saved[0]?.url !== resultUrl
        : ordered > 1 || saved.length > 0 || (ordered === 1 && !LOST_MONEY.test(failure)),
    );
    expect(wrong).toEqual([]);
    expect(abandonedTasks(library)).toEqual([]);
    expect([...sentences].filter((sentence) => TECHNICAL.test(sentence))).toEqual([]);
    expect(results.filter(({ isSound }) => !isSound)).toEqual([]);
    const written = output + readAll(library);
    expect(world.secrets().filter((secret) => written.includes(secret))).toEqual([]);
  },
  TROUBLE_MS + LONGEST_WAIT_MS + 60_000,
);

async function readLibrary(library: string) {
  const results: { prompt?: string; url: string; isSound: boolean }[] = [];
  for (const type of ['images', 'videos']) {
    for (const name of readdirSync(join(library, type))) {
      if (name.startsWith('.') || !name.endsWith('.json')) continue;
      const { prompt, filename } = JSON.parse(readFileSync(join(library, type, name), 'utf8'));
      const media = await fileTypeFromFile(join(library, type, filename));
      const isSound = `${media?.mime.split('/')[0]}s` === type;
      results.push({ prompt, url: `/library/${type}/${filename}`, isSound });
    }
  }
  return results;
}

/** Tasks that a service is known to have taken, and that neither brought a result nor failed there. */
function abandonedTasks(library: string) {
  const read = (file: string, query: string) => {
    const db = new DatabaseSync(join(library, file), { readOnly: true });
    const rows = db.prepare(query).all();
    db.close();
    return rows;
  };
  const own = `SELECT job_id, status, error_message AS failure FROM generation_jobs
    WHERE status <> 'succeeded' AND provider_task_id <> ''`;
  const managed = `SELECT jobId, status, failure FROM managed_generations
    WHERE status <> 'succeeded' AND providerTaskId <> ''`;
  const tasks = [...read('app.db', own), ...read('managed-generations.db', managed)];
  return tasks.filter(({ failure }) => !String(failure).includes(TASK_ENDED));
}

/** The bytes of all files, one letter each. */
const readAll = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'latin1'))
    .join('\n');
