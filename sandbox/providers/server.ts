import { type Area, startLoopbackServer } from '../http/loopback-server.ts';
import { standInForFal } from './fal.ts';
import { standInForGoogle } from './google.ts';
import { standInForKie } from './kie.ts';
import { standInForOpenAI } from './openai.ts';
import { standInForOpenRouter } from './openrouter.ts';
import { standInForPika } from './pika.ts';
import { standInForRunware } from './runware.ts';
import { openStudio, type Studio } from './studio.ts';
import { standInForVertex } from './vertex.ts';
import { standInForXai } from './xai.ts';

/** One provider's protocol, below a path of its own. */
export interface ProviderStandIn {
  /**
   * The application's settings that lead to it. A value that begins with a slash is the path that
   * takes the place of a host.
   */
  settings: Record<string, string>;
  areas: Area[];
}

const PROVIDERS: ((studio: Studio) => ProviderStandIn)[] = [
  standInForFal,
  standInForGoogle,
  standInForKie,
  standInForOpenAI,
  standInForOpenRouter,
  standInForPika,
  standInForRunware,
  standInForVertex,
  standInForXai,
];

export interface ProvidersOptions {
  /** 0 takes any free port. */
  port?: number;
  /** Clips are drawn in it. */
  dataDir: string;
}

/**
 * Stands in for all outside media services. Any key opens them. `settings` are the environment
 * variables that send the application here. `GET /sandbox/requests` shows each submission, and
 * `../http/faults.ts` says how to make a route misbehave.
 */
export async function startProviders({ port = 0, dataDir }: ProvidersOptions) {
  const studio = openStudio(dataDir);
  const providers = PROVIDERS.map((standIn) => standIn(studio));
  const areas = providers.flatMap((provider) => provider.areas);
  const server = await startLoopbackServer(port, [studio.area, ...areas]);
  const entries = providers.flatMap(({ settings }) => Object.entries(settings));
  return {
    url: server.url,
    settings: Object.fromEntries(
      entries.map(([name, value]) => [name, value.startsWith('/') ? server.url + value : value]),
    ),
    async close() {
      studio.close();
      await server.close();
    },
  };
}
