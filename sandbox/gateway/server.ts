import { join } from 'node:path';
import { openAccountFile } from '../cloud/account-file.ts';
import { startLoopbackServer } from '../http/loopback-server.ts';
import { createCallers } from './callers.ts';
import { chatRoutes } from './chat.ts';
import { openClips } from './clips.ts';
import { imageRoutes } from './images.ts';
import { videoRoutes } from './videos.ts';

interface GatewayOptions {
  /** The port to listen on; 0 lets the system choose. */
  port?: number;
  /**
   * The data folder of the sandbox cloud, whose gateway keys are accepted here. Clips are stored in
   * it too.
   */
  dataDir: string;
}

/**
 * A stand-in for the managed model gateway. It draws every picture and clip itself, with the
 * prompt, the model and the size on it. `../http/faults.ts` says how to make a route misbehave.
 */
export async function startGateway({ port = 0, dataDir }: GatewayOptions) {
  const callers = createCallers(openAccountFile(dataDir));
  const clips = openClips(join(dataDir, 'clips'));
  const server = await startLoopbackServer(port, [
    imageRoutes(callers),
    videoRoutes(callers, clips),
    ...chatRoutes(callers),
  ]);
  return {
    url: server.url,
    async close() {
      clips.close();
      await server.close();
    },
  };
}
