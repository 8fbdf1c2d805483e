/**
 * The MCP client, which is built into one file beside the extension, so that nothing has to be
 * installed.
 */
export { Client, StreamableHTTPClientTransport } from '@modelcontextprotocol/client';
