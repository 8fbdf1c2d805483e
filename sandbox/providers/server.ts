import { startLoopbackServer } from '../http/loopback-server.ts';
import { standInForFal } from './fal.ts';
import { standInForGoogle } from './google.ts';
import { standInForKie } from './kie.ts';
import { standInForOpenAI } from './openai.ts';
import { standInForOpenRouter } from './openrouter.ts';
import { standInForPika } from './pika.ts';
import type { ProviderStandIn } from './provider-stand-in.ts';
import { standInForRunware } from './runware.ts';
import { type MediaStudio, openStudio } from './studio.ts';
import { standInForVertex } from './vertex.ts';
import { standInForXai } from './xai.ts';

const PROVIDERS: ((studio: MediaStudio) => ProviderStandIn)[] = [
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

interface ProvidersOptions {
  /** The port to listen on; 0 lets the system choose. */
  port?: number;
  /** The folder in which clips are drawn. */
  dataDir: string;
}

/**
 * Starts stand-ins for all media providers. Any key is accepted. `settings` are the environment
 * variables that make the application use them. `GET /sandbox/requests` shows each request, and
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
