/*
 * Connects Pi to the local Morlavex server and offers the server's tools as Pi tools. A session
 * event starts a new epoch, closes the old client, derives the client id and connects; the tools
 * listed by the server are then registered and made active. A tool call goes through execute,
 * which uses whichever client is current and turns the result into content for the model and a
 * short summary for the display. Since sessions can change during any wait, the connecting steps
 * remember their epoch and stop, or leave shared state alone, when it has moved on.
 */
import { createHash, randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { ExtensionAPI } from '@earendil-works/pi-coding-agent';
import { Text } from '@earendil-works/pi-tui';

const folder = dirname(fileURLToPath(import.meta.url));
/**
 * The built client is a CommonJS file, so it is loaded with require. Only its types come from the
 * TypeScript source, and that import vanishes at run time.
 */
const { Client, StreamableHTTPClientTransport } = createRequire(import.meta.url)(
  './pi-mcp-client.cjs',
) as typeof import('./mcp-client.ts');

const CONNECT_MS = 10_000;
const CALL_MS = 120_000;

type Context = Parameters<Parameters<ExtensionAPI['on']>[1]>[1];
type Client = InstanceType<typeof Client>;
type Tool = Awaited<ReturnType<Client['listTools']>>['tools'][number];
type Fields = Record<string, unknown>;

/** Gives Pi the tools of Morlavex during a session. */
export default function morlavexMcp(pi: ExtensionAPI) {
  let client: Client | undefined;
  // Aborted by close and replaced by connect. Tool calls listen to it too, so disconnecting also
  // ends calls that are under way.
  let lifecycle = new AbortController();
  // The connection attempt under way, shared by all who ask for one meanwhile.
  let reconnecting: Promise<void> | undefined;
  let clientId = '';
  /** The number of the current session. Work that was begun in an earlier one is dropped. */
  let epoch = 0;
  // Names are only added, so that connect can also deactivate tools that the server has stopped
  // offering.
  const registered = new Set<string>();

  // The abort comes first so that pending work stops. The client is cleared before the wait, so a
  // tool call made meanwhile reports the disconnection and a second close finds nothing to close.
  async function close() {
    lifecycle.abort(new Error('Morlavex was disconnected.'));
    const closing = client;
    client = undefined;
    await closing?.close().catch(() => {});
  }

  async function resetSession(context: Context) {
    epoch += 1;
    const own = epoch;
    await close();
    // With two events in quick succession, the first resumes with own 1 while epoch is 2, and
    // leaves the connecting to the second.
    if (own !== epoch) return;
    // An attempt of the earlier session may still be stored. Without this, reconnect would return
    // it and the new session would get no connection.
    reconnecting = undefined;
    const session = context.sessionManager.getSessionId() || randomUUID();
    // The same session id gives the same client id: "pi-" and 48 hex digits, 51 characters in all.
    // Without a session id, each reset gets a random one.
    clientId = `pi-${createHash('sha256').update(session).digest('hex').slice(0, 48)}`;
    await reconnect(context);
  }

  // A failure to connect ends in a notification instead of a rejection, so session handlers and
  // the command can simply wait for the promise.
  function reconnect({ ui }: Context) {
    if (reconnecting) return reconnecting;
    const own = epoch;
    const connecting = connect()
      .catch(() => {
        if (own !== epoch) return;
        ui.notify(
          'Morlavex could not connect. Keep Morlavex open, enable Pi in its MCP settings, then run /morlavex-reconnect.',
          'warning',
        );
      })
      .finally(() => {
        // resetSession may have dropped this attempt and stored a newer one, which must stay.
        if (reconnecting === connecting) reconnecting = undefined;
      });
    reconnecting = connecting;
    return connecting;
  }

  async function connect() {
    const own = epoch;
    await close();
    if (own !== epoch) return;
    // The old tools are switched off until the new list is known, and stay off if connecting
    // fails. Tools from elsewhere remain active.
    pi.setActiveTools(pi.getActiveTools().filter((name) => !registered.has(name)));
    // close has aborted the previous controller for good, so a new one is needed. The signal is
    // kept in a constant, because lifecycle may belong to a later attempt by the time it is
    // checked.
    lifecycle = new AbortController();
    const { signal } = lifecycle;
    // Read at every attempt, so a changed connection file takes effect on reconnecting.
    const { url, token } = readConnection();
    const connected = new Client({ name: 'morlavex-pi', version: '1.0.0' }, { capabilities: {} });
    // Stored before it is connected, so that close can reach it during the handshake.
    client = connected;
    try {
      const transport = new StreamableHTTPClientTransport(url, {
        requestInit: { headers: { Authorization: `Bearer ${token}` } },
        fetch: createCancellingFetch(),
      });
      await connected.connect(transport, { timeout: CONNECT_MS, signal });
      const tools = await listTools(connected, signal);
      signal.throwIfAborted();
      if (own !== epoch) return;
      for (const tool of tools) register(tool);
      const names = tools.map(({ name }) => nameOf(name));
      pi.setActiveTools([...new Set([...pi.getActiveTools(), ...names])]);
    } catch (error) {
      // In a later epoch, client may already be the newer session's connection, which this failure
      // must not close.
      if (own === epoch) await close();
      throw error;
    }
  }

  function register(tool: Tool) {
    const name = nameOf(tool.name);
    registered.add(name);
    pi.registerTool({
      name,
      label: `Morlavex · ${tool.title || tool.name}`,
      description: tool.description || tool.name,
      parameters: withoutClientId(tool.inputSchema),
      execute: (_callId, input, signal) => execute(tool.name, input, signal),
      renderResult({ content, details }, { expanded }) {
        if (expanded) return new Text(content.map(describeBlock).join('\n'), 0, 0);
        const { summary } = (details ?? {}) as { summary?: string };
        return new Text(summary ?? summarize({}, content), 0, 0);
      },
    });
  }

  async function execute(name: string, input: Fields, cancelled?: AbortSignal) {
    // Taken when the call starts, so the call stays tied to the connection it began on, even if
    // lifecycle is replaced meanwhile.
    const signal = cancelled ? AbortSignal.any([cancelled, lifecycle.signal]) : lifecycle.signal;
    if (!client) {
      throw new Error('Morlavex is disconnected. Keep Morlavex open and run /morlavex-reconnect.');
    }
    // Set here, so that the model can't speak for another conversation.
    const call = { name, arguments: { ...input, clientId } };
    const result = await client.callTool(call, { signal, timeout: CALL_MS });
    const blocks = (result.content ?? []) as Fields[];
    const texts = blocks.flatMap(({ type, text }) => (type === 'text' ? String(text) : []));
    // A tool that fails still gives a normal result with isError set. Throwing is how this
    // extension reports failure to Pi.
    if (result.isError) {
      throw new Error(texts.join('\n') || 'Morlavex could not complete this tool.');
    }
    signal.throwIfAborted();
    const content = blocks.map((block) =>
      block.type === 'text' || block.type === 'image'
        ? block
        : { type: 'text', text: JSON.stringify(block) },
    );
    const structured = result.structuredContent;
    const json = JSON.stringify(structured);
    // Servers may repeat the structured result as text. Both sides are serialized again, so
    // spacing doesn't matter: the text '{ "a": 1 }' equals {"a":1} and nothing is added. A
    // different order of keys counts as different, and the JSON is then added.
    const isTold = texts.some((text) => JSON.stringify(parseJson(text)) === json);
    if (structured !== undefined && !isTold) content.push({ type: 'text', text: json });
    const value = payload(structured, texts);
    return { content, details: { summary: summarize(value, content) } };
  }

  pi.on('session_start', (_event, context) => resetSession(context));
  pi.on('session_tree', (_event, context) => resetSession(context));
  pi.on('session_shutdown', async () => {
    // Raising the epoch keeps an attempt that is cut short by the shutdown from showing its
    // warning.
    epoch += 1;
    await close();
  });
  pi.registerCommand('morlavex-reconnect', {
    description: 'Reconnect Morlavex generation and canvas tools.',
    // Keeps the epoch and the client id, so the server sees the same conversation after
    // reconnecting.
    handler: (_args, context) => reconnect(context),
  });
}

const nameOf = (tool: string) => `mcp__Morlavex__${tool}`;

/**
 * Accepts only the loopback address, so the token goes to this machine alone. An address that
 * can't be parsed gives null, which fails the same check.
 */
function readConnection() {
  const { url: address, token } = JSON.parse(readFileSync(join(folder, 'connection.json'), 'utf8'));
  const url = URL.parse(String(address));
  const isOurs =
    url?.protocol === 'http:' &&
    url.hostname === '127.0.0.1' &&
    url.pathname === '/mcp' &&
    !(url.username || url.password || url.search || url.hash);
  if (url && isOurs && typeof token === 'string' && token) return { url, token };
  throw new Error('Invalid Morlavex connection. Reconnect Pi in Morlavex settings.');
}

async function listTools(client: Client, signal: AbortSignal) {
  const tools: Tool[] = [];
  let cursor: string | undefined;
  // Follows the cursor until a page has none. The 10 second limit applies to each page, not to the
  // whole list.
  do {
    const page = await client.listTools(cursor ? { cursor } : {}, { signal, timeout: CONNECT_MS });
    tools.push(...page.tools);
    cursor = page.nextCursor;
  } while (cursor);
  return tools;
}

/**
 * Hides clientId from the model, since execute fills it in. If it was the only required field, the
 * required list is left out altogether.
 */
function withoutClientId({ properties, required, ...schema }: Tool['inputSchema']) {
  const { clientId: _, ...others } = (properties ?? {}) as Fields;
  const needed = (required ?? []).filter((name) => name !== 'clientId');
  return { ...schema, properties: others, ...(needed.length > 0 && { required: needed }) };
}

/**
 * Cancels a call by ending its HTTP request, since the server keeps no session in which it could be
 * cancelled.
 */
function createCancellingFetch(): typeof fetch {
  const inFlight = new Map<unknown, AbortController>();

  return async (address, init) => {
    // A request without a JSON text as its body, such as a GET, gives no id and is passed to fetch
    // untouched.
    const { id, method, params } = (parseJson(init?.body) ?? {}) as Fields;
    if (method === 'notifications/cancelled') {
      // Ends the HTTP request of the named call. The notification has no id of its own, so it is
      // still sent below.
      inFlight.get((params as Fields | undefined)?.requestId)?.abort();
    }
    if (id === undefined) return fetch(address, init);
    const exchange = new AbortController();
    inFlight.set(id, exchange);
    const forget = () => {
      // A later request may have reused the id, and its entry must stay.
      if (inFlight.get(id) === exchange) inFlight.delete(id);
    };
    const given = init?.signal;
    const signal = given ? AbortSignal.any([given, exchange.signal]) : exchange.signal;
    try {
      const response = await fetch(address, { ...init, signal });
      if (!response.body) {
        forget();
        return response;
      }
      // fetch resolves when the headers arrive, while the body may still be streaming. The entry
      // therefore stays until the body ends, so that a call can be cancelled halfway through its
      // answer.
      return new Response(followed(response.body, forget), response);
    } catch (error) {
      forget();
      throw error;
    }
  };
}

/** Passes the response on unchanged and calls `onEnd` when it ends, fails or is cancelled. */
function followed(body: ReadableStream<Uint8Array>, onEnd: () => void) {
  const reader = body.getReader();
  return new ReadableStream<Uint8Array>({
    async pull(controller) {
      try {
        // Reads one chunk for each pull, so the source is read no faster than the consumer takes
        // it.
        const { done, value } = await reader.read();
        if (!done) return controller.enqueue(value);
        onEnd();
        controller.close();
      } catch (error) {
        onEnd();
        controller.error(error);
      }
    },
    cancel(reason) {
      onEnd();
      return reader.cancel(reason);
    },
  });
}

/**
 * Gives undefined both for invalid JSON and for anything that isn't a string.
 */
function parseJson(text: unknown): unknown {
  try {
    return typeof text === 'string' ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}

const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/**
 * Prefers the structured result, then the first text that holds a JSON object. Arrays and plain
 * values don't count, and without any object the result is empty.
 */
const payload = (structured: unknown, texts: readonly string[]) =>
  isRecord(structured) ? structured : (texts.map(parseJson).find(isRecord) ?? {});

/**
 * The first matching shape wins. The status "done" with the counts {ok: 3, failed: 1} gives "done
 * · 3 ok, 1 failed"; a value of no known shape falls back to the first text, cut to 140
 * characters.
 */
function summarize(value: Fields, content: readonly object[]) {
  const { status, counts, providers, nodeCount } = value;
  if (value.trackingAvailable === false) {
    return `${status ?? 'Queued'} · completion tracking unavailable; inspect nodes in Morlavex`;
  }
  if (typeof status === 'string') {
    const items = Object.entries(isRecord(counts) ? counts : {});
    return [status, items.map(([key, count]) => `${count} ${key}`).join(', ')]
      .filter(Boolean)
      .join(' · ');
  }
  if (Array.isArray(providers)) {
    const models = providers.flatMap((provider) => provider?.models ?? []);
    return `${providers.length} connected providers · ${models.length} models`;
  }
  const nodes = (isRecord(value.context) && value.context.nodes) || value.nodes;
  if (Array.isArray(nodes)) {
    // 20 nodes with a nodeCount of 50 give "20 canvas nodes · 50 total". The total is left out
    // when it equals the number of nodes listed.
    const isPart = typeof nodeCount === 'number' && nodeCount !== nodes.length;
    return `${nodes.length} canvas nodes${isPart ? ` · ${nodeCount} total` : ''}`;
  }
  const text = (content as Fields[]).find(({ type }) => type === 'text')?.text;
  return String(text || 'Done')
    .replace(/\s+/g, ' ')
    .slice(0, 140);
}

function describeBlock(block: object) {
  const { type, text, mimeType } = block as Fields;
  return type === 'text' ? String(text) : `[${mimeType ?? type} image]`;
}
