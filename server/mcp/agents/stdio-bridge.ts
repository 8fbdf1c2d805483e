import { join } from 'node:path';
import type { McpConnection } from '../../../shared/mcp/types.ts';
import { APPLICATION_FOLDER } from '../../application-folder.ts';

/**
 * The command for agents that can only start a program: our own Node runs a bridge to the server.
 */
export const describeBridge = ({ url, token }: McpConnection) => ({
  command: process.execPath,
  args: [join(APPLICATION_FOLDER, 'resources/morlavex-mcp/stdio-bridge.ts')],
  env: { MORLAVEX_MCP_URL: url, MORLAVEX_MCP_TOKEN: token },
});
