/*
 * Runs the real assistant against a backend, an event stream and a canvas that live in memory.
 * Requests are recorded and then answered from the refusals, the run counter or the saved runs.
 * The stream's listener is held so that events can be pushed to it by hand. The fakes read the
 * returned objects at each call, so a test steers them by changing those objects, before or after
 * the assistant has started.
 */
import { vi } from 'vitest';
import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type {
  AgentRun,
  AgentRunEvent,
  AgentToolCall,
  AgentToolResult,
  NewRunEvent,
} from '../../../shared/agent/run.ts';
import type { StreamListener } from '../../backend/stream-listener.ts';
import { createFakeStorage } from '../../queue/testing.ts';
import { createAssistant } from './index.ts';

/** An assistant with a fake backend, and a fake canvas that records the tool calls. */
export function openAssistant({ storage = createFakeStorage() } = {}) {
  // Changing the number of openings imitates opening another project, since the tool call runner
  // compares it with the one in a run's target.
  const project = { workflowId: 'film', openings: 1 };
  const requests: { method: string; path: string; body: Record<string, unknown> }[] = [];
  const refusals: { path: RegExp; status: number; code?: string }[] = [];
  const runs = new Map<string, AgentRun>();
  const executed: string[] = [];
  let stream: (StreamListener & { path: string }) | undefined;
  let created = 0;

  const answer = (body: unknown, status = 200) => Response.json(body, { status });
  async function fetch(path: string, { method = 'GET', body }: RequestInit = {}) {
    // A request without a body is recorded with an empty object.
    requests.push({ method, path, body: JSON.parse(String(body ?? '{}')) });
    const refusal = refusals.findIndex((each) => each.path.test(path));
    if (refusal >= 0) {
      // A refusal is used up by the first request that matches it, so a route that should fail
      // twice needs two entries.
      const [{ status, code } = { status: 500 }] = refusals.splice(refusal, 1);
      return answer({ error: 'refused', code }, status);
    }
    if (method === 'POST' && path.endsWith('/runs')) {
      // The new run gets an id, run-1 for the first, but isn't added to the saved runs. A test
      // that loads it with content has to add it.
      created += 1;
      return answer({ runId: `run-${created}` });
    }
    // Only a path that ends in the run id matches: runs/run-1 does, while runs/run-1/events gets
    // the general answer at the end.
    const [, runId = ''] = /runs\/([^/?]+)$/.exec(path) ?? [];
    if (method === 'GET' && runId) return answer(runs.get(runId) ?? { status: 'running' });
    return answer({ ok: true, runs: [...runs.values()] });
  }

  const canvasAccess = {
    // A copy, so that a run's target keeps its values when a test changes the project later.
    openProject: () => ({ ...project }),
    ensureProjectSaved: async () => ({ ...project }),
    describe: async () =>
      ({
        workflowId: project.workflowId,
        workflowTitle: 'Film',
        nodes: [],
      }) as never as AgentCanvasContext,
    noteShownCanvas: vi.fn(),
    executeToolCall: vi.fn(async (call: AgentToolCall): Promise<AgentToolResult> => {
      executed.push(call.toolCallId);
      const { toolCallId, toolName } = call;
      // The runner leaves the nodes out of the results that it keeps, so this large value
      // shouldn't turn up in them.
      const node = { id: 'boat', parentIds: ['sea'], resultUrl: 'data:huge' };
      return {
        ok: true,
        toolCallId,
        toolName,
        nodes: [node as never],
        createdNodeIds: { boat: 'boat' },
      };
    }),
    reviewCall: vi.fn(() => ({
      hasEffect: true,
      isRepeated: false,
      asked: { boat: 0 },
    })),
    findConcernedNodes: vi.fn(() => ({ nodes: [{ id: 'sea' }, { id: 'boat' }] })),
    restoreClientRefs: vi.fn(),
    recallToolCall: vi.fn(),
    saveChange: vi.fn(async () => {}),
  };

  const environment = {
    fetch: fetch as never,
    openEventSource(path: string, listener: StreamListener) {
      // One listener is held at a time. The stream reports itself open at once, before the caller
      // has received the function that closes it.
      stream = { ...listener, path };
      listener.onOpen?.();
      return () => {
        stream = undefined;
      };
    },
    getIdToken: async () => 'token',
    hasAgreed: vi.fn(() => true),
    modelTags: () => [],
    storage,
    canvasAccess,
  };
  const assistant = createAssistant(environment);
  let sent = 0;

  return {
    assistant,
    project,
    requests,
    refusals,
    runs,
    executed,
    canvasAccess,
    environment,
    streamPath: () => stream?.path,
    posted: (end: string) =>
      requests.filter(({ method, path }) => method === 'POST' && path.endsWith(end)),
    /** Sends events of the followed run. */
    tell(...events: NewRunEvent[]) {
      for (const event of events) {
        sent += 1;
        // The numbers go on across calls: two events and then one more get e1, e2 and e3. An id
        // that the event brings itself wins over the number.
        const stamped = { eventId: `e${sent}`, ...event } as AgentRunEvent;
        // Without an open stream the event is dropped, though its number is used up.
        stream?.onEvent({ id: stamped.eventId, data: JSON.stringify(stamped) });
      }
    },
  };
}

/**
 * Makes an event without an id, which is added when the event is sent.
 */
export const toolCall = (
  toolCallId: string,
  toolName: string,
  input: object = {},
): Extract<NewRunEvent, { type: 'tool_call' }> => ({
  type: 'tool_call',
  toolCallId,
  toolName,
  input,
  frontendExecuted: true,
});
