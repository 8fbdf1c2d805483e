/*
 * Keeps the offered files in memory and serves them over HTTPS by their path, with 404 for
 * everything else. A new offer replaces the version list, while images offered earlier stay
 * available until `withdraw`.
 */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { LOOPBACK_KEY } from './install-application.ts';

/** Serves updates on a loopback address, as the website does. */
export async function startUpdateFeed() {
  const files = new Map<string, string>();
  // One file holds both the private key and its certificate.
  const key = readFileSync(LOOPBACK_KEY);
  const server = createServer({ key, cert: key }, ({ url = '' }, response) => {
    // Only the path counts, so `/latest-linux.yml?x=1` finds the same file. The host is there
    // because `URL` needs a base.
    const file = files.get(new URL(url, 'https://feed').pathname);
    response.writeHead(file === undefined ? 404 : 200).end(file);
  }).listen(0, '127.0.0.1');
  await new Promise((done) => server.once('listening', done));

  return {
    url: `https://127.0.0.1:${(server.address() as AddressInfo).port}`,
    offer(version: string, image: string) {
      const name = `Morlavex-${version}.AppImage`;
      const sha512 = createHash('sha512').update(image).digest('base64');
      files.set(`/${name}`, image);
      files.set(
        '/latest-linux.yml',
        `version: ${version}\nfiles:\n  - url: ${name}\n    sha512: ${sha512}\n    size: ${image.length}\nreleaseDate: '2026-01-01'\n`,
      );
    },
    /** Makes every check fail from now on. */
    withdraw: () => files.clear(),
    // Open connections are cut first, since `server.close` alone would wait for them.
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
}
