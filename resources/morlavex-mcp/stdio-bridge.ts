// Connects an agent that only talks to programs it has started, over their input and output, with
// Morlavex's HTTP server. It runs outside the application, so it uses no packages and stores
// nothing.
import { Agent, type IncomingMessage, request } from 'node:http';

const LONGEST_LINE = 1024 * 1024;
const MOST_REQUESTS = 16;
const TIMEOUT_MS = 120_000;
const UNAVAILABLE =
  'Morlavex is unavailable or the request was cancelled. Keep Morlavex open and reconnect the agent in its MCP settings.';

const url = new URL(process.env.MORLAVEX_MCP_URL ?? '');
const token = process.env.MORLAVEX_MCP_TOKEN ?? '';
const isOurs =
  url.protocol === 'http:' &&
  url.hostname === '127.0.0.1' &&
  url.pathname === '/mcp' &&
  !url.search &&
  token.length >= 32;
if (!isOurs) throw new Error('Invalid Morlavex MCP connection. Reconnect this agent in Morlavex.');

// No kept connections: the server might close an idle one just when the next request is sent.
const agent = new Agent({ keepAlive: false });
/**
 * Keyed by the id as parsed from JSON and compared without conversion, so the ids 1 and "1" are
 * two different requests.
 */
const inFlight = new Map<unknown, AbortController>();

interface Message {
  id?: unknown;
  method?: string;
  params?: Record<string, unknown> & { _meta?: Record<string, string> };
}

const write = (message: unknown) => process.stdout.write(`${JSON.stringify(message)}\n`);

async function handle(line: Buffer) {
  // linesOf measures only a line that is still unfinished, so one completed by its latest chunk
  // can still exceed the limit here.
  if (line.length > LONGEST_LINE) return;
  let message: Message;
  try {
    message = JSON.parse(line.toString());
  } catch {
    return;
  }
  if (typeof message !== 'object' || !message) return;
  const { id, method, params } = message;
  if (method === 'notifications/cancelled') {
    // Aborting makes post or pass reject in the handle call that owns the request. That call then
    // writes the error answer and removes the entry, and the notification itself isn't sent to the
    // server.
    inFlight.get(params?.requestId)?.abort();
    return;
  }
  const hasId = id !== undefined && id !== null;
  const exchange = new AbortController();
  try {
    // Only requests with an id are counted. With 16 of them open, a seventeenth fails at once,
    // before it can enter the map.
    if (inFlight.size >= MOST_REQUESTS) throw new Error('Too many requests');
    if (hasId) inFlight.set(id, exchange);
    // The signal also covers reading the answer, so an event stream still open after 120 seconds
    // is cut off.
    const signal = AbortSignal.any([exchange.signal, AbortSignal.timeout(TIMEOUT_MS)]);
    const answer = await post(line, message, signal);
    await pass(answer, hasId);
  } catch {
    const error = { code: -32000, message: UNAVAILABLE };
    // A message without an id is a notification, which JSON-RPC doesn't allow to be answered, so
    // its failure stays silent.
    if (hasId) write({ jsonrpc: '2.0', id, error });
  } finally {
    // The entry may belong to another exchange: one that reused the id, or one already open when
    // this message was turned down. Only the own entry may go.
    if (inFlight.get(id) === exchange) inFlight.delete(id);
  }
}

/**
 * Sends the bytes of the line as they came, so its length in bytes is the Content-Length. The
 * promise resolves once the headers have arrived, and pass reads the body.
 */
function post(line: Buffer, { method = '', params }: Message, signal: AbortSignal) {
  const headers: Record<string, string | number> = {
    'Content-Type': 'application/json',
    'Content-Length': line.length,
    Accept: 'application/json, text/event-stream',
    Authorization: `Bearer ${token}`,
  };
  // The newest protocol requires these headers.
  const version = params?._meta?.['io.modelcontextprotocol/protocolVersion'];
  if (version) {
    headers['MCP-Protocol-Version'] = version;
    headers['Mcp-Method'] = method;
    const name = params.name ?? params.uri;
    if (name) headers['Mcp-Name'] = String(name);
  }
  return new Promise<IncomingMessage>((done, fail) => {
    const asking = request(url, { method: 'POST', headers, agent, signal }, done);
    asking.on('error', fail);
    asking.end(line);
  });
}

async function pass(answer: IncomingMessage, hasId: boolean) {
  const { statusCode = 0, headers } = answer;
  // The body is discarded by reading it, since an unread response would hold its connection open.
  if (statusCode === 202 && !hasId) return void answer.resume();
  if (statusCode < 200 || statusCode > 299) {
    answer.resume();
    throw new Error(`Refused with ${statusCode}`);
  }
  if (!headers['content-type']?.includes('text/event-stream')) {
    const parts: Buffer[] = [];
    for await (const part of answer) parts.push(part);
    return write(JSON.parse(Buffer.concat(parts).toString()));
  }
  let data: string[] = [];
  // One event may spread its JSON over several data lines, which are joined by line feeds. An
  // empty line ends the event, and the call after the loop handles a stream that ends without one.
  const finishEvent = () => {
    if (data.length > 0) write(JSON.parse(data.join('\n')));
    data = [];
  };
  for await (const line of linesOf(answer)) {
    const text = line.toString().replace(/\r$/, '');
    if (!text) finishEvent();
    else if (text.startsWith('data:')) data.push(text.slice(5).trimStart());
  }
  finishEvent();
}

/**
 * Splits the input into lines. Only line feeds count, since a text may contain other line
 * separators.
 */
async function* linesOf(stream: AsyncIterable<Buffer>, longest = Number.POSITIVE_INFINITY) {
  let parts: Buffer[] = [];
  let size = 0;
  for await (const chunk of stream) {
    let start = 0;
    for (let end = chunk.indexOf(10); end >= 0; end = chunk.indexOf(10, start)) {
      // The chunks "ab\ncd" and "e\n" give the lines "ab" and "cde": the rest of a chunk waits in
      // parts until its line feed arrives.
      yield Buffer.concat([...parts, chunk.subarray(start, end)]);
      parts = [];
      size = 0;
      start = end + 1;
    }
    parts.push(chunk.subarray(start));
    size += chunk.length - start;
    // Without this check, a line that never ends would be buffered without bound. Returning also
    // ends the main loop below, and with it the bridge.
    if (size > longest) return;
  }
  if (size > 0) yield Buffer.concat(parts);
}

const underWay = new Set<Promise<void>>();
for await (const line of linesOf(process.stdin, LONGEST_LINE)) {
  // Not awaited, because a cancellation must be read while the request that it names is still
  // being answered.
  const handling = handle(line).finally(() => underWay.delete(handling));
  underWay.add(handling);
}
// Once the input has ended, open requests are aborted, so each handle call can write its error
// answer before the exit.
for (const exchange of inFlight.values()) exchange.abort();
await Promise.all(underWay);
// Exit only after the last answers were written.
process.stdout.write('', () => process.exit());
