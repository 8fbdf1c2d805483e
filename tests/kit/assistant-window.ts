/*
 * Serves the assistant on a free local port over a temporary library, and gives a test the
 * functions to act as its window. `call` sends single requests, `follow` reads the events of a
 * run, and a canvas from `openCanvas` carries out tool calls, saves its nodes and reports the
 * finished jobs through `call`. The app and the assistant get the same job and agent stores, so
 * that both work on one state. The cleanup is registered with Vitest, so this has to be called
 * while a test is running.
 */
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { createApp } from '../../server/app.ts';
import { createAppLocals } from '../../server/app-locals.ts';
import { openDatabase } from '../../server/db/database.ts';
import { createGenerationJobs } from '../../server/db/generation-jobs.ts';
import { createNewAgentChatRepository } from '../../server/db/new-agent-chat.ts';
import { createNewAgent } from '../../server/new-agent/index.ts';
import { createGenerationLedgerProjection } from '../../server/new-agent/state/generationLedgerProjection.ts';
import { openAgentStores } from '../../server/new-agent/store/agent-stores.ts';
import { createGenerationService } from '../../server/services/generation/index.ts';
import { temporaryFolder } from '../../server/testing/temporary-folder.ts';
import { writeFileAtomic } from '../../server/utils/files.ts';
import type { AgentRunEvent, AgentToolCall } from '../../shared/agent/run.ts';
import { WINDOW_TOKEN_HEADER } from '../../shared/window-token.ts';
import { openAgentCanvas } from './agent-canvas.ts';

const PICTURE = '/library/images/boat.png';

/** Starts a backend with the assistant, with functions that call it over HTTP as the window does. */
export async function openAssistantWindow(picture: Uint8Array) {
  const libraryDir = temporaryFolder('assistant-window');
  // Set before the stores and the app are created, so that code which reads the variable while
  // they start finds this folder.
  vi.stubEnv('LIBRARY_DIR', libraryDir);
  mkdirSync(join(libraryDir, 'images'), { recursive: true });
  writeFileSync(join(libraryDir, 'images', 'boat.png'), picture);

  const database = openDatabase(libraryDir);
  const generationJobs = createGenerationJobs(database);
  const agentStores = openAgentStores(libraryDir);
  const { states } = agentStores;
  const parts = { libraryDir, generationJobs, agentStores };
  const windowToken = 'w'.repeat(32);
  const newAgent = createNewAgent({
    ...parts,
    newAgentChatRepository: createNewAgentChatRepository(database),
    generationLedger: createGenerationLedgerProjection({ jobs: generationJobs, states }),
  });
  const app = createApp({
    ...parts,
    windowToken,
    generations: createGenerationService({ jobs: generationJobs }),
    appLocals: createAppLocals({ libraryDir, configDir: libraryDir }, {}),
    // Hands out the assistant created above, so each opening meets the same stores and runs.
    openNewAgent: async () => newAgent,
  });
  // Port 0 lets the system choose a free port. It is known only after `listening`, and `address()`
  // would give null before.
  const server = app.listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => {
    // `close` alone waits for open connections to end, and an event stream can stay open for long.
    server.closeAllConnections();
    server.close();
  });
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}/api/new-agent`;
  const own = { Origin: 'null', [WINDOW_TOKEN_HEADER]: windowToken };

  // Without a body this is a GET, with one a POST: `call('/x')` reads and `call('/x', {})` posts.
  // `JSON.stringify(undefined)` gives undefined, so a GET has no body, which `fetch` would refuse.
  async function call(path: string, body?: object, method = body ? 'POST' : 'GET') {
    const headers = { 'Content-Type': 'application/json', ...own };
    const response = await fetch(base + path, { method, headers, body: JSON.stringify(body) });
    // biome-ignore lint/suspicious/noExplicitAny: each test knows what its route answers
    return { status: response.status, body: (await response.json()) as any };
  }

  /** The events of a run. `mayBreak` can end the connection, which is then opened again. */
  async function* follow(runId: string, mayBreak = () => false): AsyncGenerator<AgentRunEvent> {
    // Empty until the first event has been handled, so the first connection sends no
    // `Last-Event-ID`. Later ones name the last event, while the address stays the same.
    let lastSeen = '';
    while (true) {
      const given = new AbortController();
      const response = await fetch(`${base}/runs/${runId}/events?afterEventId=unknown`, {
        headers: { ...own, ...(lastSeen && { 'Last-Event-ID': lastSeen }) },
        signal: given.signal,
      });
      for await (const event of readEvents(response.body!)) {
        yield event;
        // Runs when the consumer asks for the next event. If `mayBreak` then returns true after
        // event `e3`, the new connection asks for what follows `e3`.
        lastSeen = event.eventId;
        if (['run_completed', 'run_error', 'run_cancelled'].includes(event.type)) {
          return given.abort();
        }
        if (mayBreak()) break;
      }
      given.abort();
    }
  }

  /**
   * Opens a canvas that runs the assistant's tool calls. Generations end immediately with a picture, or
   * fail if their prompt contains "forbidden".
   */
  function openCanvas(workflowId: string) {
    const { canvas, execute, describe } = openAgentCanvas(workflowId);

    async function run(toolCall: AgentToolCall) {
      const result = await execute(toolCall);
      const { queueRunId: runId, queuedNodeIds = [] } = result;
      // Each node is saved with the picture, queued or not. Whether a generation failed is told by
      // its job alone.
      const nodes = canvas.getState().nodes.map((node) => ({ ...node, resultUrl: PICTURE }));
      const file = join(libraryDir, 'workflows', `${workflowId}.json`);
      writeFileAtomic(file, JSON.stringify({ id: workflowId, nodes }));
      if (!runId) return result;
      // Node `n2` of run `r1` becomes job `r1:n2`. A node that is no longer on the canvas counts
      // as done.
      const jobs = queuedNodeIds.map((nodeId) => ({
        jobId: `${runId}:${nodeId}`,
        runId,
        nodeId,
        status: canvas.getNode(nodeId)?.prompt.includes('forbidden') ? 'failed' : 'done',
      }));
      // The queue can be finished before the assistant has the result of this call.
      const runs = [{ runId, status: 'done', nodeIds: queuedNodeIds }];
      await call(`/workflows/${workflowId}/queue-ledger`, { runs, jobs });
      return result;
    }
    return { canvas, run, describe };
  }

  return { base, own, call, follow, openCanvas, agentStores };
}

/**
 * Splits the stream into frames at blank lines. A chunk can end in the middle of a frame, so the
 * last piece waits in `rest` for the next chunk. After a complete frame that piece is empty.
 */
async function* readEvents(body: ReadableStream<Uint8Array>): AsyncGenerator<AgentRunEvent> {
  let rest = '';
  for await (const text of body.pipeThrough(new TextDecoderStream())) {
    const frames = (rest + text).split('\n\n');
    rest = frames.pop()!;
    for (const frame of frames) {
      // Takes what follows the first space of each line, so `id: 7` gives `7` and spaces within
      // the data survive. The lines must come in the order id, type, data.
      const [id, type, data] = frame.split('\n').map((line) => line.slice(line.indexOf(' ') + 1));
      const event = JSON.parse(data!) as AgentRunEvent;
      if (event.eventId !== id || event.type !== type) throw new Error(`A mixed frame: ${frame}`);
      yield event;
    }
  }
}
