/** What the extension has beside it, so that nothing has to be installed. */
export { Client, StreamableHTTPClientTransport } from '@modelcontextprotocol/client';
