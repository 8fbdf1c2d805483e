/*
 * Installs, renews and removes a Pi extension that consists of the shipped files and a
 * connection.json with the address and the token. The paths and the wanted texts are two lists in
 * the same order, compared index by index, with the connection last in both. Setting up and
 * renewing go through write, which replaces only files that are absent or differ.
 */
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { McpConnection } from '../../../shared/mcp/types.ts';
import { APPLICATION_FOLDER } from '../../application-folder.ts';
import type { AgentSetup } from './agent-setup.ts';
import { expandHome, type Home } from './agent-targets.ts';
import { backUp, readOwnedFile, replaceFile } from './config-file.ts';

/**
 * The keys are the names in Pi's folder, the values the sources below the application folder. The
 * order of the entries decides which text goes to which path.
 */
const SHIPPED = {
  'index.ts': 'resources/pi-extension/index.ts',
  'pi-mcp-client.cjs': 'dist/pi-mcp-client.cjs',
  'pi-mcp-client.LICENSE.txt': 'dist/pi-mcp-client.LICENSE.txt',
};

/** Sets up Pi. It can't connect to MCP servers itself, so we install an extension that does. */
export function createPiSetup({ homeDir, env }: Home): AgentSetup {
  // An empty variable counts as unset, because || also passes over an empty text.
  const agentFolder = expandHome(env.PI_CODING_AGENT_DIR || join(homeDir, '.pi/agent'), homeDir);
  const folder = join(agentFolder, 'extensions/morlavex-mcp');
  // connection.json has to stay last, since wantedTexts appends its text last and isInstalled
  // reads it with at(-1).
  const names = [...Object.keys(SHIPPED), 'connection.json'];
  const paths = names.map((name) => join(folder, name));

  const read = (path: string) =>
    readOwnedFile(path, 'The Morlavex extension path is not a regular file.');

  const textOf = ({ token, url }: McpConnection) => `${JSON.stringify({ token, url }, null, 2)}\n`;

  function wantedTexts(connection: McpConnection) {
    const shipped = Object.values(SHIPPED).map((path) =>
      readFileSync(join(APPLICATION_FOLDER, path), 'utf8'),
    );
    return [
      ...shipped.map((text) => (text.endsWith('\n') ? text : `${text}\n`)),
      textOf(connection),
    ];
  }

  function write(connection: McpConnection) {
    const wanted = wantedTexts(connection);
    // All files are read before the first is replaced, so a read that throws leaves the whole set
    // as it was.
    const found = paths.map(read);
    for (const [index, file] of found.entries()) {
      if (!file.exists || file.text !== wanted[index]) replaceFile(file, wanted[index]!);
    }
  }

  return {
    describe: () => ({ configPath: folder, paths, detail: 'Uses the Morlavex extension for Pi.' }),

    isInstalled(connection) {
      const found = paths.map(read);
      // Only the connection is compared by content. An extension with older code still counts as
      // installed, and renew brings it up to date.
      return found.every(({ exists }) => exists) && found.at(-1)?.text === textOf(connection);
    },

    /** Also replaces the extension itself, which an update of Morlavex may have changed. */
    renew(connection) {
      // If even one file is gone, nothing is written, so renewing doesn't bring back an extension
      // that was removed.
      if (paths.every((path) => read(path).exists)) write(connection);
    },

    set(enabled, connection) {
      if (enabled) return write(connection);
      const found = paths.map(read);
      for (const { path, exists } of found) {
        if (!exists) continue;
        // The copy has to be made while the file still exists. The folder itself stays.
        backUp(path);
        rmSync(path);
      }
    },
  };
}
