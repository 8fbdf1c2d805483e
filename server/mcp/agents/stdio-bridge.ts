import { fileURLToPath } from 'node:url';
import type { McpConnection } from '../../../shared/mcp/types.ts';

const SCRIPT = fileURLToPath(
  new URL('../../../resources/morlavex-mcp/stdio-bridge.ts', import.meta.url),
);

/**
 * The command for agents that can only start a program: our own Node runs a bridge to the server.
 */
export const describeBridge = ({ url, token }: McpConnection) => ({
  command: process.execPath,
  args: [SCRIPT],
  env: {
    MORLAVEX_MCP_URL: url,
    MORLAVEX_MCP_TOKEN: token,
    // Where the application's own program is our Node, it needs to be told so.
    ...(process.env.ELECTRON_RUN_AS_NODE && { ELECTRON_RUN_AS_NODE: '1' }),
  },
});
