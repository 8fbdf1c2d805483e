import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as pause } from 'node:timers/promises';
import sharp from 'sharp';
import { expect, onTestFinished, test, vi } from 'vitest';
import { recogniseFile } from '../server/services/library/media-intake.ts';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { chooseModel, withNewChoice } from '../shared/models/node-choice.ts';
import { isNodeAtWork, type WorkflowNode } from '../shared/workflow-node.ts';
import { resultUrlsOf } from '../src/document/results/image-results.ts';
import { mediaUrlKey } from '../src/document/results/media-key.ts';
import { drawAndSave } from './kit/kept-canvas.ts';
import { makeNode } from './kit/make-node.ts';
import { openPage, type Page } from './kit/paid-once-page.ts';
import { startWorld, TASK_ENDED } from './kit/paid-once-world.ts';
import { createRandom } from './kit/random.ts';
import { PRIVATE_KEY, SERVICE_ACCOUNT } from './kit/service-account.ts';
import { Shell } from './kit/shell.ts';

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
 * People make pictures and clips with every service, draw and save, while processes are killed,
 * connections break and services fail. `PAID_ONCE_ROUNDS` asks for more than one round, and
 * `PAID_ONCE_SEED` repeats the troubles of one that failed.
 */
const ROUNDS = Number(process.env.PAID_ONCE_ROUNDS) || 1;
const SEED = Number(process.env.PAID_ONCE_SEED) || Math.trunc(Math.random() * 1e6);
const NODES = 40;
const CANVASES = 3;
const GENERATIONS = 200;
const TROUBLE_MS = 14_000;
/** How long results are held back in the end. Questions about orders must be answered earlier. */
const HELD_MS = 12_000;
const ANSWERED_MS = 9000;
const LONGEST_WAIT_MS = 90_000;
/** What the person did this long before a kill is remembered. */
const REMEMBERED_MS = 1500;

const MODELS = [
  { type: 'image', model: 'fal-nano-banana-pro' },
  { type: 'image', model: 'gpt-image-2' },
  { type: 'image', model: 'grok-imagine-image-2.0' },
  { type: 'image', model: 'openrouter-muse-image' },
  { type: 'image', model: 'kie-seedream-5-lite' },
  { type: 'image', model: 'runware-ideogram-4-turbo' },
  { type: 'image', model: 'pika-muse-image' },
  { type: 'image', model: 'vertex-gemini-flash', resolution: '512' },
  { type: 'image', model: 'gemini-flash', resolution: '0.5K' },
  { type: 'image', model: 'morlavex-nano-banana-2', resolution: '512' },
  { type: 'video', model: 'fal-wan-3', resolution: '480p' },
  { type: 'video', model: 'gemini-omni', resolution: '360p' },
  { type: 'video', model: 'grok-imagine-video-1.5', resolution: '480p' },
  { type: 'video', model: 'openrouter-wan-3', resolution: '480p' },
  { type: 'video', model: 'kie-wan-3', resolution: '480p' },
  { type: 'video', model: 'kie-veo3-fast' },
  { type: 'video', model: 'runware-wan-3', resolution: '480p' },
  { type: 'video', model: 'pika-wan-3', resolution: '480p' },
  { type: 'video', model: 'vertex-gemini-omni', resolution: '360p' },
  { type: 'video', model: 'vertex-veo-3.1-lite' },
  { type: 'video', model: 'morlavex-veo-3.1-lite' },
  { type: 'video', model: 'morlavex-gemini-omni-1.1', resolution: '360p' },
];

const KEYS = {
  FAL_API_KEY: 'secret-of-fal-4711',
  GEMINI_API_KEY: 'secret-of-gemini-4711',
  KIE_API_KEY: 'secret-of-kie-4711',
  GOOGLE_VERTEX_SERVICE_ACCOUNT_JSON: SERVICE_ACCOUNT,
  OPENAI_API_KEY: 'sk-secret-of-openai-4711',
  OPENROUTER_API_KEY: 'secret-of-openrouter-4711',
  PIKA_API_KEY: 'secret-of-pika-4711',
  RUNWARE_API_KEY: 'secret-of-runware-4711',
  XAI_API_KEY: 'secret-of-xai-4711',
};

/** What a person reads who may have paid for nothing. */
const LOST_MONEY = new RegExp(`may have been charged|${TASK_ENDED}`);
/** The page refuses such orders itself, so that nothing would be tried with them. */
const UNSENT = /needs your own/;
const TECHNICAL = /fetch failed|terminated|[A-Z]{5}|undefined|\[object|TypeError|<html/;

/** One press of Generate, and what the node said of it in the end. */
interface Order {
  name: string;
  nodeId: string;
  model: string;
  status?: string;
  sentence?: string;
  isGivenUp?: boolean;
  /** Given up on a card that didn't say that the order may still be charged. */
  isUnwarned?: boolean;
  /** Its card showed it as not yet sent when the application was opened again, although it was. */
  isShownUnsent?: boolean;
  /** What was done in a window's last moment may be forgotten with it. */
  isInterrupted?: boolean;
}

test.each(Array.from({ length: ROUNDS }, (_, round) => SEED + round))(
  'everything is paid for once and reaches the library (seed %i)',
  async (seed) => {
    const random = createRandom(seed);
    const folder = temporaryFolder('paid-once');
    const library = join(folder, 'library');
    // A service account is taken from the key file only.
    mkdirSync(join(folder, 'config'));
    writeFileSync(join(folder, 'config', 'api-keys.json'), JSON.stringify({ own: KEYS }));
    const world = await startWorld(folder, KEYS);
    let output = '';
    let shell = startShell();
    let signedIn = signIn();
    onTestFinished(async () => {
      await shell.kill();
      await world.close();
    });

    function startShell() {
      return new Shell({
        userDataFolder: folder,
        environment: world.environment,
        onOutput: (text) => {
          output += text;
        },
      });
    }
    /** As often as the busy stand-in needs. */
    async function signIn(): Promise<void> {
      const answer = await shell.ask('sign-in-exchange', { idToken: world.idToken });
      if (answer?.ok && 'user' in (answer.value as object)) return;
      if (answer || shell.isAlive) return signIn();
    }
    /** Also when another shell has taken the place of the one that was waited for. */
    async function untilSignedIn() {
      for (let waited: unknown; waited !== signedIn; await waited) waited = signedIn;
    }

    const counts = { shellKills: 0, backendKills: 0, messageKills: 0, troubles: 0 };
    let end = 0;
    const isTroubled = () => Date.now() < end;
    const placed: Order[] = [];
    /** How long the last window has waited for each answer about its orders, in ms. */
    const waits: number[] = [];
    let workflowId: string | undefined;
    let page = openWindow();

    /** The window of the shell that is there by then. */
    async function openWindow(): Promise<Page> {
      await untilSignedIn();
      const own = shell;
      const isAlive = () => own === shell && own.isAlive;
      return openPage(
        async (name, payload) => {
          const askedAt = Date.now();
          const answer = await own.ask(name, payload);
          if (name === 'generation-statuses' && answer?.ok) waits.push(Date.now() - askedAt);
          return answer;
        },
        isAlive,
        workflowId,
      );
    }
    async function currentPage() {
      for (;;) {
        const opened = await Promise.race([page, pause(100)]);
        if (opened?.isAlive()) return opened;
        await pause(20);
      }
    }

    /** The node as soon as nothing is made for it, and the window that says so. */
    async function untilAtRest(nodeId: string) {
      while (Date.now() < end + LONGEST_WAIT_MS) {
        const opened = await currentPage();
        const node = opened.canvas.getNode(nodeId);
        if (node && !isNodeAtWork(node)) return { opened, node };
        await pause(50);
      }
      throw new Error(`${nodeId} waits for ever`);
    }

    /** False if the window has ended before. While its processes are killed in turn, storing takes a while. */
    async function isStoredAsCancelled(opened: Page, nodeId: string) {
      const { jobs } = opened.generationQueue.store.getState();
      const jobId = jobs.findLast((job) => job.nodeId === nodeId)?.jobId ?? '';
      const isOpen = (line: string) =>
        line.includes(jobId) && /"status":"(?:queued|running)"/.test(line);
      while (opened.isAlive()) {
        const answer = await shell.ask('read-queue', { workflowId });
        if (answer?.ok && !String(answer.value).split('\n').some(isOpen)) return opened.isAlive();
        await pause(50);
      }
      return false;
    }

    /** Presses Generate on one node again and again, each time for something else. */
    async function pressAgain(nodeId: string, type: string) {
      while (Date.now() < end + 6000 && placed.length < GENERATIONS) {
        // A new window goes on with what was given up in the last one's last moment.
        const { opened } = await untilAtRest(nodeId);
        const { model, resolution } = random.pick(MODELS.filter((one) => one.type === type));
        const name = `job-${placed.length}.`;
        const order: Order = { name, nodeId, model };
        placed.push(order);
        const { canvas, generateNode } = opened;
        const wishes = { aspectRatio: '16:9', videoDuration: 3, resolution };
        canvas.edit({
          kind: 'patch',
          id: nodeId,
          patch: (node) => ({
            prompt: `A fox for ${name}`,
            ...chooseModel({ ...node, ...withNewChoice(node, wishes) }, model, 0),
          }),
        });
        generateNode(nodeId);
        if (random.chance(0.1)) generateNode(nodeId);
        if (random.chance(0.1)) {
          await pause(random.between(0, 3000));
          const now = await currentPage();
          const node = now.canvas.getNode(nodeId);
          if (node && isNodeAtWork(node)) {
            order.isGivenUp = true;
            order.isUnwarned = isShownUnsent(node);
            now.cancelGeneration(nodeId);
            await pause(REMEMBERED_MS);
            order.isInterrupted = !(await isStoredAsCancelled(now, nodeId));
          }
        }
        const last = await untilAtRest(nodeId);
        order.status = last.node.status;
        order.sentence = last.node.errorMessage;
        order.isInterrupted ||= last.opened !== opened;
        await pause(random.between(0, 300));
      }
    }

    /** On a busy machine, processes that are killed in turn would never get anything done. */
    async function untilMoreIsOrdered() {
      const { length } = await world.orders();
      while (isTroubled() && (await world.orders()).length === length) await pause(200);
    }

    async function restart() {
      await shell.kill();
      shell = startShell();
      signedIn = signIn();
      page = openWindow();
    }

    async function kill() {
      while (isTroubled()) {
        await signedIn;
        await untilMoreIsOrdered();
        await pause(random.between(500, 4000));
        if (random.chance(0.5)) {
          if (shell.killChild('backend')) counts.backendKills += 1;
          continue;
        }
        await restart();
        counts.shellKills += 1;
      }
    }

    /** It starts again in a moment, so it can be killed more often. */
    async function killMessages() {
      while (isTroubled()) {
        await signedIn;
        await untilMoreIsOrdered();
        await pause(random.between(200, 2500));
        if (shell.killChild('messages')) counts.messageKills += 1;
      }
    }

    async function trouble() {
      while (isTroubled()) {
        await pause(random.between(20, 150));
        await world.addRandomFault(random);
        counts.troubles += 1;
      }
    }

    /** Opens the application again while finished results are slow to arrive. */
    async function openBeforeResults() {
      await world.removeFaults();
      await world.holdResults();
      const sent = JSON.stringify(await world.orders());
      await restart();
      const { canvas } = await currentPage();
      waits.length = 0;
      await pause(ANSWERED_MS);
      for (const order of placed.filter(({ status, name }) => !status && sent.includes(name))) {
        order.isShownUnsent = isShownUnsent(canvas.getNode(order.nodeId));
      }
      await pause(HELD_MS - ANSWERED_MS);
      await world.removeFaults();
    }

    const types = Array.from({ length: NODES }, (_, index) => (index % 2 ? 'video' : 'image'));
    const { canvas: first, project } = await page;
    first.edit({
      kind: 'add',
      nodes: types.map((type, index) =>
        makeNode(`node-${index}`, type === 'video' ? 'Video' : 'Image'),
      ),
    });
    workflowId = (await project.save())?.id;
    end = Date.now() + TROUBLE_MS;
    const nodes = types.map((type, index) => pressAgain(`node-${index}`, type));
    const canvases = Array.from({ length: CANVASES }, () =>
      drawAndSave(async (name, payload) => {
        await untilSignedIn();
        return shell.ask(name, payload);
      }, isTroubled),
    );
    await Promise.all([kill(), killMessages(), trouble()]);
    await openBeforeResults();
    await Promise.all(nodes);
    const drawn = await Promise.all(canvases);
    const orders = (await world.orders()).map(({ notes }) => JSON.stringify(notes));
    const results = await readLibrary(library);
    const { canvas } = await currentPage();
    const accounts = placed.map((order) => {
      const saved = results.filter(({ prompt }) => prompt?.includes(order.name));
      const shown = resultUrlsOf(canvas.getNode(order.nodeId) ?? {}).map(mediaUrlKey);
      return {
        ...order,
        ordered: orders.filter((notes) => notes.includes(order.name)).length,
        saved: saved.map(({ url }) => url),
        isShown: saved.length > 0 && saved.every(({ url }) => shown.includes(url)),
      };
    });
    const failures = accounts.flatMap(({ sentence }) => sentence ?? []);
    const longestWait = Math.max(...waits);
    console.log(`Seed ${seed}, ${(Date.now() - end + TROUBLE_MS) / 1000} s:`, {
      ...counts,
      drafts: total(drawn.map(({ drafts }) => drafts)),
      saves: total(drawn.map(({ saves }) => saves)),
      placed: placed.length,
      orders: orders.length,
      saved: results.length,
      givenUp: placed.filter(({ isGivenUp }) => isGivenUp).length,
      longestWait,
      failed: Object.fromEntries(
        [...Map.groupBy(failures, String)].map(([text, all]) => [text, all.length]),
      ),
    });

    expect(results.length).toBeGreaterThan(0);
    expect(failures.filter((sentence) => UNSENT.test(sentence))).toEqual([]);
    expect(accounts.filter((account) => !isAccountedFor(account))).toEqual([]);
    expect(placed.filter((order) => order.isShownUnsent)).toEqual([]);
    expect(longestWait).toBeLessThan(ANSWERED_MS);
    expect(drawn.flatMap(({ faults }) => faults)).toEqual([]);
    expect(abandonedTasks(library)).toEqual([]);
    expect(failures.filter((sentence) => TECHNICAL.test(sentence))).toEqual([]);
    expect(results.filter(({ isSound }) => !isSound)).toEqual([]);
    // A killed backend gives no answer; a living one must not refuse.
    expect(output.match(/credential handoff failed \(.*/)?.[0]).toBeUndefined();
    const written = output + readAll(library);
    const secrets = [...world.secrets(), PRIVATE_KEY.split('\n')[1]!];
    expect(secrets.filter((secret) => written.includes(secret))).toEqual([]);
  },
  TROUBLE_MS + LONGEST_WAIT_MS + 60_000,
);

/** Whether the card lets the person cancel without a warning that it may still be charged. */
const isShownUnsent = (node: WorkflowNode | undefined) =>
  node?.status === 'queued' || node?.generationCancelable === true;

interface Account extends Order {
  ordered: number;
  saved: string[];
  isShown: boolean;
}

/** Whether the person has what was paid for, or knows what became of it. */
function isAccountedFor(account: Account) {
  const { ordered, saved, isShown, isGivenUp, isUnwarned, isInterrupted, sentence = '' } = account;
  if (ordered > 1 || saved.length > 1) return false;
  if (isUnwarned && ordered === 1 && !isInterrupted) return false;
  // Given up, its result waits in the queue, as the card said, or came all the same.
  if (isGivenUp || isShown) return true;
  if (saved.length > 0) return false;
  return ordered === 1 ? LOST_MONEY.test(sentence) : sentence !== '' || isInterrupted;
}

const total = (numbers: number[]) => numbers.reduce((sum, number) => sum + number, 0);

async function readLibrary(library: string) {
  const results: { prompt?: string; url: string; isSound: boolean }[] = [];
  for (const type of ['images', 'videos']) {
    for (const name of readdirSync(join(library, type))) {
      if (name.startsWith('.') || !name.endsWith('.json')) continue;
      const { prompt, filename } = JSON.parse(readFileSync(join(library, type, name), 'utf8'));
      const media = await recogniseFile(join(library, type, filename));
      const isSound = `${media?.kind}s` === type;
      results.push({ prompt, url: `/library/${type}/${filename}`, isSound });
    }
  }
  return results;
}

/** Runware's tasks are named by whoever orders them, before it has taken any. */
const NOT_TAKEN = /^Runware (?:\w+ generation failed|knows nothing of this order)/;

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
  return tasks.filter(
    ({ failure }) => !`${failure}`.includes(TASK_ENDED) && !NOT_TAKEN.test(`${failure}`),
  );
}

/** The bytes of all files, one letter each. */
const readAll = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'latin1'))
    .join('\n');
