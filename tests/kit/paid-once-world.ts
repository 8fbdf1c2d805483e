/*
 * Runs local servers in place of the providers, the gateway and the account cloud, and lets a test
 * disturb them while a program sends them its orders. Starting prepares the folder, launches the
 * servers and signs up one account; the returned functions all work on these same servers. Faults
 * go over HTTP to a server's `/sandbox/faults`, each with a route pattern from the tables below.
 * What a server has received is read back from `/sandbox/requests` and matched against route
 * patterns as well. The servers run until `close` is called.
 */
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { startCloud } from '../../sandbox/cloud/server.ts';
import { startGateway } from '../../sandbox/gateway/server.ts';
import { startProviders } from '../../sandbox/providers/server.ts';
import { drawClipsOnce } from './draw-clips-once.ts';
import type { Random } from './random.ts';

const VERTEX = '/vertex/v1beta1/projects/:project/locations/:location';

/** The routes for orders. The later ones in each list answer with the finished result. */
const ORDERS = {
  providers: [
    'POST /fal/queue/*endpoint',
    'POST /xai/v1/videos/generations',
    'POST /openrouter/v1/videos',
    'POST /kie/api/v1/jobs/createTask',
    'POST /kie/api/v1/veo/generate',
    'POST /pika/v1/media/*operation',
    'POST /openai/v1/images/generations',
    'POST /xai/v1/images/generations',
    'POST /openrouter/v1/images',
    `POST ${VERTEX}/interactions`,
    // This route also returns the status of tasks.
    'POST /runware/v1',
    `POST ${VERTEX}/publishers/google/models/:method`,
    'POST /gemini/v1beta/interactions',
  ],
  gateway: ['POST /v1/videos', 'POST /v1beta/interactions', 'POST /v1/images/generations'],
  cloud: ['POST /managed/media/video/create', 'POST /managed/media/interactions/create'],
};
/**
 * Routes that place no order. The keys must be the same as in `ORDERS`, because a random fault
 * picks a server name first and then looks it up in one of the two tables.
 */
const READS = {
  providers: [
    'GET /fal/queue/:owner/:app/requests/:id/status',
    'GET /fal/queue/:owner/:app/requests/:id',
    'GET /xai/v1/videos/:id',
    'GET /openrouter/v1/videos/:id',
    'GET /kie/api/v1/jobs/recordInfo',
    'GET /kie/api/v1/veo/record-info',
    'GET /pika/v1/media/jobs/:id',
    'POST /vertex/token',
    `GET ${VERTEX}/interactions/:id`,
    'GET /gemini/v1beta/interactions/:id',
    'GET /gemini/v1beta/files/:name',
    'GET /gemini/download/:id',
    'GET /files/:name',
  ],
  gateway: ['GET /v1/videos/:id', 'GET /v1/videos/:id/content', 'GET /v1beta/interactions/:id'],
  cloud: [
    'POST /managed/media/video/status',
    'POST /managed/media/video/content',
    'POST /managed/media/interactions/status',
  ],
};
/** The routes that deliver finished results. */
const DOWNLOADS = [
  ['providers', 'GET /files/:name'],
  ['providers', 'GET /gemini/download/:id'],
  ['gateway', 'GET /v1/videos/:id/content'],
  ['cloud', 'POST /managed/media/video/content'],
] as const;
/**
 * The order matters: `orders` takes the first two names, so the cloud has to stay last.
 */
const SERVERS = ['providers', 'gateway', 'cloud'] as const;

const BUSY = { status: 503, message: 'Service Unavailable' };
/** Faults after which the service has done the work but answers with an error. */
const LATE_FAILURES = [{ fail: 500 }, { fail: 503 }];
/** The services that charge nothing when they answer with an error of their own, so they never fail late. */
const FREE_ON_ERROR = /^POST \/(?:gemini|vertex|kie|openrouter)\//;
/**
 * These can hit orders as well as reads.
 */
const BREAKS = [{ drop: true }, { cut: true }, { nonsense: true }, { status: 502 }, BUSY];
const DELAYS = [{ delayMs: 300 }, { delayMs: 1500 }, { status: 429, retryAfter: 1 }];

/** The message of a task that has failed for good. */
export const TASK_ENDED = 'The sandbox ended this task';
/**
 * Each failure has the shape of its own service's answer, so the message sits in a different
 * field: `failMsg`, `errorMessage`, `error.message` or `error` itself. The first one is an HTTP
 * error instead of an answer. All routes here belong to `providers`, where `addRandomFault` sends
 * them without picking a server.
 */
const ENDINGS = [
  { route: 'GET /fal/queue/:owner/:app/requests/:id', fault: { status: 422, message: TASK_ENDED } },
  {
    route: 'GET /xai/v1/videos/:id',
    fault: { answer: { status: 'failed', error: { message: TASK_ENDED } } },
  },
  {
    route: 'GET /openrouter/v1/videos/:id',
    fault: { answer: { status: 'failed', error: TASK_ENDED } },
  },
  {
    route: 'GET /kie/api/v1/jobs/recordInfo',
    fault: { answer: { code: 200, data: { state: 'fail', failMsg: TASK_ENDED } } },
  },
  {
    route: 'GET /kie/api/v1/veo/record-info',
    fault: { answer: { code: 200, data: { successFlag: 3, errorMessage: TASK_ENDED } } },
  },
  {
    route: 'GET /pika/v1/media/jobs/:id',
    fault: { answer: { status: 'failed', error: { message: TASK_ENDED } } },
  },
  {
    route: `GET ${VERTEX}/interactions/:id`,
    fault: { answer: { status: 'failed', error: { message: TASK_ENDED } } },
  },
  {
    route: 'GET /gemini/v1beta/interactions/:id',
    fault: { answer: { status: 'failed', error: { message: TASK_ENDED } } },
  },
];

/** Starts the stand-ins of all outside services, with functions that make them fail. */
export async function startWorld(folder: string, keys: Record<string, string>) {
  for (const name of ['images', 'videos', 'audios', 'workflows']) {
    mkdirSync(join(folder, 'library', name), { recursive: true });
  }
  const dataDir = join(folder, 'sandbox');
  mkdirSync(dataDir, { recursive: true });
  drawClipsOnce(folder);
  // The gateway comes first because the cloud needs its address.
  const gateway = await startGateway({ dataDir });
  const cloud = await startCloud({ dataDir, gatewayUrl: gateway.url });
  const providers = await startProviders({ dataDir });
  const servers = { providers, gateway, cloud };
  const signUp = `${cloud.url}/identitytoolkit.googleapis.com/v1/accounts:signUp`;
  const account = { email: 'ada@example.com', password: 'secret-password' };
  // `post` throws if the sign-up is refused, so no world is returned without an account.
  const { idToken } = await post(signUp, account);
  // Repeats the keys on purpose in an error message: with the keys `k1` and `k2` it is "Refused
  // for k1 and k2". The same values are in `secrets`, so a program that logs the message as it
  // came can be caught.
  const refusal = `Refused for ${Object.values(keys).join(' and ')}`;

  async function requestsTo(name: (typeof SERVERS)[number]) {
    const received = await fetch(`${servers[name].url}/sandbox/requests`);
    return (await received.json()) as SentRequest[];
  }

  // `PATH` is the only variable taken over from the test's own process. A later entry wins, so the
  // providers' settings replace a key of the same name.
  return {
    idToken,
    /** The environment for the shell and its servers. */
    environment: {
      PATH: process.env.PATH,
      HOME: folder,
      ...keys,
      ...providers.settings,
      APP_BACKEND_BASE_URL: cloud.url,
      MORLAVEX_GENERATION_RECOVERY_INTERVAL_MS: '5000',
    },

    /** `sandbox/http/faults.ts` lists the faults. */
    addFault: (name: (typeof SERVERS)[number], route: string, fault: object) =>
      post(`${servers[name].url}/sandbox/faults`, { route, ...fault }),

    /** Adds a random fault to one of the services. */
    async addRandomFault(random: Random) {
      // One fault in ten ends a task for good. Of the other nine tenths, 30% hit orders, which
      // makes about 27% of all faults, and 63% hit reads.
      if (random.chance(0.1)) {
        const { route, fault } = random.pick(ENDINGS);
        return post(`${providers.url}/sandbox/faults`, { route, ...fault });
      }
      const name = random.pick(SERVERS);
      const isOrder = random.chance(0.3);
      const route = random.pick(isOrder ? ORDERS[name] : READS[name]);
      const refused = isOrder ? [{ status: 400, message: refusal }] : [];
      // The gateway for managed models charges nothing when it fails.
      const canFailLate = isOrder && name === 'providers' && !FREE_ON_ERROR.test(route);
      const late = canFailLate ? LATE_FAILURES : [];
      // The choice depends on the route: a read has 8 possible faults, an order 9 with the
      // refusal, and an order such as fal's 11 with the two late failures. A Kie order stays at 9,
      // because `FREE_ON_ERROR` matches it.
      const fault = random.pick([...BREAKS, ...DELAYS, ...refused, ...late]);
      return post(`${servers[name].url}/sandbox/faults`, { route, ...fault });
    },

    /** Lets no finished result arrive until the faults are removed. */
    holdResults: () =>
      Promise.all(
        DOWNLOADS.map(([name, route]) =>
          post(`${servers[name].url}/sandbox/faults`, { route, delayMs: 600_000, times: 1000 }),
        ),
      ),

    // Also lifts what `holdResults` has added, since it clears the faults of all three servers.
    removeFaults: () =>
      Promise.all(
        SERVERS.map((name) => fetch(`${servers[name].url}/sandbox/faults`, { method: 'DELETE' })),
      ),

    /** The orders that were accepted. Their notes contain the prompts. */
    async orders() {
      // Routes are compared as patterns, so an entry in `ORDERS` must be written exactly as the
      // server records it, or its orders are missing here without an error. Status 0 counts as
      // accepted, like 200.
      const lists = SERVERS.slice(0, 2).map(async (name) =>
        (await requestsTo(name)).filter(
          ({ route, status }) => ORDERS[name].includes(route) && [0, 200].includes(status),
        ),
      );
      // Provider orders come before those of the gateway, so the list isn't in order of time
      // across the two.
      return (await Promise.all(lists)).flat();
    },

    // Counts requests with any status, unlike `orders`. `wanted` is the whole route pattern with
    // its method, such as `GET /files/:name`.
    countRequests: async (name: (typeof SERVERS)[number], wanted: string) =>
      (await requestsTo(name)).filter(({ route }) => route === wanted).length,

    /** How many tasks fal was asked to cancel. */
    cancellations: async () =>
      (await requestsTo('providers')).filter(({ route }) => route.endsWith('/cancel')).length,

    /** All tokens and keys, which must not appear in logs. */
    secrets: () => [
      idToken as string,
      ...Object.values(keys),
      ...(readAll(dataDir, '.json').match(/sk-sandbox-[0-9a-f]+/g) ?? []),
    ],

    close: () => Promise.all(SERVERS.map((name) => servers[name].close())),
  };
}

interface SentRequest {
  route: string;
  status: number;
  notes: object;
}

/**
 * Sends JSON and expects JSON back. An error status becomes an exception with the server's answer
 * as its message, so a fault that a server refuses fails the test instead of being ignored.
 */
async function post(url: string, body: object): Promise<Record<string, unknown>> {
  const response = await fetch(url, { method: 'POST', body: JSON.stringify(body) });
  if (!response.ok) throw new Error(await response.text());
  return (await response.json()) as Record<string, unknown>;
}

/**
 * Reads the files at the time of the call, so keys stored since the start are found, but doesn't
 * look into subfolders. The line break between files keeps a key at the end of one from running
 * into the next.
 */
const readAll = (folder: string, ending: string) =>
  readdirSync(folder)
    .filter((name) => name.endsWith(ending))
    .map((name) => readFileSync(join(folder, name), 'utf8'))
    .join('\n');
