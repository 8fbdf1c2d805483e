/*
 * Sets up a world with a single window on a stored document, where the language model is a
 * function of the test. Chat requests are checked, handed to that function, and its reply is
 * streamed back as encoded events. The caller gets the world and the window to act on, and has to
 * call close, which also removes the temporary folder.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { streamReply } from '../../sandbox/gateway/chat-events.ts';
import { checkChatRequest } from '../../sandbox/gateway/chat-rules.ts';
import type { Reply } from '../../sandbox/gateway/conversations/script.ts';
import type { Fields } from '../../sandbox/http/call.ts';
import { createChatModel } from '../../server/new-agent/model/chat-model.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { refuseOrder } from '../../src/document/changes/node-order.ts';
import { EMPTY_DOCUMENT } from '../../src/document/document.ts';
import { indexNodes } from '../../src/document/node-index.ts';
import { createAssistantWorld } from '../kit/assistant-world.ts';
import type { Random } from '../kit/random.ts';
import { ACTIVE_MODELS, CAPABILITIES } from './random-canvas.ts';

/** In memory where there is such a folder, since the backend waits for the disk at each step. */
const FASTEST_FOLDER = existsSync('/dev/shm') ? '/dev/shm' : tmpdir();

interface Scene {
  /** Whether deleting and generating need the person's permission. */
  mode: 'request' | 'auto';
  nodes: readonly WorkflowNode[];
  /** What the language model answers to a chat request. */
  answer(body: Fields, runId: string): Reply;
  onExecute: Parameters<typeof createAssistantWorld>[1]['onExecute'];
}

/** Opens a canvas with the whole assistant beside it, whose language model the test plays. */
export async function openStage(random: Random, { mode, nodes, answer, onExecute }: Scene) {
  // The request is checked before the test answers it. Without the header, the run id is an empty
  // string.
  const model = createChatModel('played', async (body, { headers = {} } = {}) => {
    checkChatRequest(body);
    return new Response(streamOf(answer(body, headers['x-morlavex-generation-id'] ?? '')));
  });
  const libraryDir = mkdtempSync(join(FASTEST_FOLDER, 'morlavex-round-'));
  const world = createAssistantWorld(random, {
    // Answers come through the managed model below, so a call that lands here fails loudly.
    reply: () => Promise.reject(new Error('The played model answers')),
    services: {
      createManagedAgentModel: async () => ({ model, userId: 'ada', metadata: {}, headers: {} }),
    },
    libraryDir,
    capabilities: CAPABILITIES,
    // Joins the message and the action of a refusal into one text, leaving out whichever is empty.
    // Without a refusal the falsy value is passed on.
    findRefusal(node, others) {
      const refusal = refuseOrder(node, indexNodes(others), ACTIVE_MODELS);
      return refusal && [refusal.message, refusal.action].filter(Boolean).join(' ');
    },
    onExecute,
  });
  world.isRough = false;
  // The document has to be on the disk before the window opens it.
  world.disk.set('film', { ...EMPTY_DOCUMENT, nodes });
  const window = await world.openWindow('film');
  window.assistant.store.setState({ toolPermissionMode: mode });
  return {
    world,
    window,
    // The window and the world are closed first, and their folder is removed last.
    close() {
      window.close();
      world.close();
      rmSync(libraryDir, { recursive: true });
    },
  };
}

function streamOf(reply: Reply) {
  const encoder = new TextEncoder();
  // A pause of 0 overrides the reply's own, so that rounds don't wait between events.
  const events = streamReply({ id: 'answer' }, { ...reply, pauseMs: 0 }, false);
  return ReadableStream.from(
    (async function* encode() {
      for await (const event of events) yield encoder.encode(event);
    })(),
  );
}
