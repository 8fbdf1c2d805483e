/*
 * Connects real assistant code on both sides within one process, with a switch in place of HTTP
 * and a map in place of saved files. Windows reach the backend through `fetch` and
 * `openEventSource`, which add delays and failures drawn from the given `Random`. The provider,
 * the storage and the disk belong to the world, so they outlive a closed window and a killed
 * backend. `killBackend` replaces the shared `backend` variable, and connections notice this by
 * comparing it with the one they began with.
 */
import type { NewAgentServices } from '../../server/new-agent/index.ts';
import type { ModelRequest } from '../../server/new-agent/model-parts.ts';
import {
  copyLibrary,
  type Reply,
  startAssistant,
  tokenOf,
} from '../../server/testing/assistant.ts';
import type { CanvasCapabilities } from '../../shared/agent/canvas-context.ts';
import type { AgentRunEvent, AgentToolCall, AgentToolResult } from '../../shared/agent/run.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { buildAgentCanvasContext } from '../../src/agents/canvas-snapshot.ts';
import { createAgentCanvasTools } from '../../src/agents/canvas-tools.ts';
import { syncQueueLedger } from '../../src/agents/queue-ledger-sync.ts';
import type { CanvasAccess } from '../../src/assistant/run/environment.ts';
import { createAssistant } from '../../src/assistant/run/index.ts';
import type { StreamListener } from '../../src/backend/stream-listener.ts';
import { type CanvasDocument, EMPTY_DOCUMENT } from '../../src/document/document.ts';
import { CAPABILITIES } from '../../src/document/transactions/testing.ts';
import {
  asSaved,
  createFakeProvider,
  createFakeStorage,
  openWindow,
} from '../../src/queue/testing.ts';
import type { Random } from './random.ts';

const signIn = { idToken: tokenOf('ada') };
/**
 * Code that awaits this stops there, without a result or an error.
 */
const never = () => new Promise<never>(() => {});
export const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));

export type AssistantWindow = Awaited<ReturnType<AssistantWorld['openWindow']>>;
type AssistantWorld = ReturnType<typeof createAssistantWorld>;

/**
 * Runs the whole assistant without its routes: the backend, windows with a canvas and a queue, and the
 * saved projects. Connections are slow. While `isRough` is set, they also break at random.
 */
export function createAssistantWorld(
  { chance, between }: Random,
  {
    reply,
    services,
    libraryDir: firstLibraryDir,
    onExecute,
    onKeep = () => {},
    capabilities = CAPABILITIES,
    findRefusal = () => undefined,
  }: {
    reply(request: ModelRequest): Promise<Reply>;
    services?: Partial<NewAgentServices>;
    libraryDir?: string;
    /**
     * Called before the window runs a tool call. The function that it may return is called with the
     * result.
     */
    onExecute(call: AgentToolCall, runId: string): ((result: AgentToolResult) => void) | undefined;
    /** Called after the window has saved its changes. */
    onKeep?(): void;
    capabilities?: CanvasCapabilities;
    /** Why a node can't be ordered. */
    findRefusal?(node: WorkflowNode, nodes: readonly WorkflowNode[]): string | undefined;
  },
) {
  // Also used after a kill, so the next backend has the same replies and services. The caller's
  // services come last and can replace `heldSignIn`.
  const start = (libraryDir?: string) => {
    const backend = startAssistant({
      reply,
      libraryDir,
      services: { heldSignIn: () => signIn, ...services },
      limits: { firstEventMs: 90_000, idleMs: 45_000 },
    });
    return { ...backend, stopWatching: backend.watchForStaleRuns() };
  };
  let backend = start(firstLibraryDir);
  const provider = createFakeProvider();
  const storage = createFakeStorage();
  const disk = new Map<string, CanvasDocument>();
  // The closures below read `isRough` from this object at each use, so a test can switch the
  // roughness on and off midway.
  const world = { isRough: true };
  // A calm world doesn't ask `chance`, so it uses up no random numbers here.
  const fails = (share: number) => world.isRough && chance(share);
  const lag = async () => {
    if (world.isRough) await pause(between(0, 40));
  };

  async function answer(method: string, path: string, body: never): Promise<unknown> {
    const { pathname, searchParams } = new URL(path, 'http://backend');
    // `/api/new-agent/runs/r1/cancel` gives `r1` and `cancel`, hence the case `POST cancel`. With
    // no action the case is `GET run`, and with no run either it is `GET ` with a trailing space.
    const [runId = '', action] = pathname.split('/').slice(4);
    switch (`${method} ${action ?? (runId && 'run')}`) {
      case 'POST ':
        return backend.startNewAgentRun(body);
      case 'GET ': {
        const { include, ...filter } = Object.fromEntries(searchParams);
        return { runs: backend.runs.listRuns({ ...filter, full: include === 'full' }) };
      }
      case 'GET run':
        return backend.runs.serializeRun(backend.runs.getRun(runId)!);
      case 'POST tool-results': {
        const { toolCallId, result } = body;
        return backend.submitNewAgentToolResult(runId, toolCallId, result);
      }
      case 'POST cancel':
        return backend.cancelNewAgentRun(runId);
      case 'POST resume':
        return backend.resumeNewAgentGenerationRun(runId, body);
      default:
        throw new Error(`No such route: ${method} ${path}`);
    }
  }

  // A request can break at two points. Before the answer, the backend has not heard of it.
  // Afterwards, the backend has done the work and the window doesn't know. With 3% at each point,
  // about 5.9% of rough requests fail by chance.
  async function fetch(path: string, { method = 'GET', body }: RequestInit = {}) {
    await lag();
    if (fails(0.03)) throw new TypeError('fetch failed');
    const asked = backend;
    const told = await answer(method, path, JSON.parse(String(body ?? '{}')) as never);
    await lag();
    // An answer from a backend that was killed in the meantime is lost as well.
    if (asked !== backend || fails(0.03)) throw new TypeError('terminated');
    const { ok } = told as { ok?: boolean };
    return Response.json(told, { status: ok === false ? 409 : 200 });
  }

  function openEventSource(path: string, listener: StreamListener) {
    const { pathname, searchParams } = new URL(path, 'http://backend');
    const runId = pathname.split('/')[4]!;
    let lastId = searchParams.get('afterEventId');
    let isOpen = true;

    // Subscribes for a single event and then unsubscribes, so waiting again and again leaves no
    // listeners behind.
    const nextEvent = ({ bus }: typeof backend) =>
      new Promise<void>((done) => {
        const stop = bus.subscribeToRunEvents(runId, () => {
          stop();
          done();
        });
      });

    async function connect() {
      const asked = backend;
      // The loop below relies on this being the list to which the run adds its events, since it
      // compares `next` with the current length.
      const { events } = asked.runs.getRun(runId)!;
      // An unknown id gives -1 and so starts at 0, with all events. An id found at index 4
      // continues at 5.
      let next = events.findIndex(({ eventId }) => eventId === lastId) + 1;
      listener.onOpen?.();
      while (isOpen && asked === backend && !fails(0.02)) {
        // In a rough world each event has a 10% chance of being held back until the next pass, so
        // events arrive in uneven groups but in order.
        while (isOpen && next < events.length && (!world.isRough || chance(0.9))) {
          const event: AgentRunEvent = events[next++]!;
          lastId = event.eventId;
          listener.onEvent({ id: lastId, data: JSON.stringify(event) });
        }
        // A calm connection checks whether it is still wanted after the run's next event. Nothing
        // is awaited between the last delivery and the subscription, so no event slips through
        // between them.
        if (world.isRough) await pause(between(1, 60));
        else await nextEvent(asked);
      }
    }
    (async () => {
      await lag();
      while (isOpen) {
        await connect();
        if (isOpen) listener.onReconnecting?.();
        await pause(300);
      }
    })();
    // The listener hears nothing more from here on, as each call to it is preceded by a check of
    // `isOpen`.
    return () => {
      isOpen = false;
    };
  }

  // Returns `world` itself. With a copy, setting `isRough` from a test would not reach the
  // functions above.
  return Object.assign(world, {
    provider,
    disk,
    // A function, because `killBackend` puts another backend in the variable.
    backend: () => backend,

    killBackend() {
      const killed = backend;
      killed.stopWatching();
      // The library is copied before the runs are cancelled, so the new backend finds them as a
      // sudden end would leave them. The cancelling is needed because the old backend still lives
      // in this process.
      backend = start(copyLibrary(killed));
      for (const { runId } of killed.runs.activeRuns()) killed.cancelNewAgentRun(runId);
    },

    close() {
      backend.stopWatching();
      backend.close();
    },

    async openWindow(workflowId: string) {
      let isClosed = false;
      // Holds back results that arrive after the window has closed, as a page that is gone can't
      // act on them. The work itself is still done.
      const alive = async <Value>(value: Promise<Value>) => {
        const given = await value;
        return isClosed ? never() : given;
      };
      // This calls the imported function, not the method around it, whose name is not in scope
      // here.
      const { canvas, queue } = await openWindow([], { provider, storage, workflowId: 'none' });
      const open = (id: string) =>
        canvas.open(disk.get(id) ?? EMPTY_DOCUMENT, { workflowId: id, revision: 1 });
      open(workflowId);
      const tools = createAgentCanvasTools({
        canvas,
        queue,
        hasTurns: true,
        getCapabilities: () => capabilities,
        getReferenceAssets: () => [],
        findRefusal: (node) => findRefusal(node, canvas.getState().nodes),
        findWrittenNodeId: () => undefined,
        findUnfinishedNodeId: () => undefined,
      });
      const openProject = () => {
        const { workflowId: id = '', openings } = canvas.getState();
        return { workflowId: id, openings };
      };
      // Saves under the id of the project that is open now, so it has to run before another one is
      // opened.
      function keep() {
        const document = canvas.getDocument();
        disk.set(openProject().workflowId, { ...document, nodes: asSaved(document.nodes) });
      }

      const canvasAccess: CanvasAccess = {
        openProject,
        reviewCall: tools.reviewCall,
        noteShownCanvas: tools.noteShownCanvas,
        findConcernedNodes: tools.findConcernedNodes,
        async ensureProjectSaved() {
          // The delay comes first, so changes made during it are saved too. `describe` does the
          // opposite: it takes its picture of the canvas before the delay, which can be outdated
          // on arrival.
          await alive(lag());
          keep();
          return openProject();
        },
        async describe() {
          const { nodes, groups, selectedNodeIds, title } = canvas.getState();
          const context = buildAgentCanvasContext({
            workflowId: openProject().workflowId,
            workflowTitle: title,
            nodes,
            groups,
            selectedNodeIds,
            recentlyCreatedNodeIds: [],
            capabilities,
            availableReferenceAssets: [],
            viewport: {
              x: 0,
              y: 0,
              zoom: 1,
              width: 1,
              height: 1,
              centerCanvasX: 0,
              centerCanvasY: 0,
            },
          });
          await alive(lag());
          return context;
        },
        async executeToolCall(call, origin) {
          if (isClosed) return never();
          const noteResult = onExecute(call, origin.runId);
          const result = await tools.executeToolCall(call, origin);
          noteResult?.(result);
          return result;
        },
        restoreClientRefs: tools.restoreClientRefs,
        recallToolCall: tools.recallToolCall,
        async saveChange() {
          await alive(lag());
          // Fails before `keep`, so the disk still has the former state and `onKeep` is not
          // called.
          if (fails(0.1)) throw new Error('The disk is full.');
          keep();
          onKeep();
        },
      };
      const assistant = createAssistant({
        fetch: (path, request) => alive(fetch(path, request)),
        openEventSource,
        canvasAccess,
        getIdToken: async () => signIn.idToken,
        hasAgreed: () => true,
        modelTags: () => [],
        storage,
      });
      // Read after the project was opened above, so that first opening doesn't count as leaving
      // one. Other canvas changes leave `openings` as it is and are ignored.
      let { openings } = canvas.getState();
      canvas.subscribe((state) => {
        if (state.openings === openings) return;
        openings = state.openings;
        assistant.leaveProject();
      });
      syncQueueLedger(
        queue.store,
        async (id, snapshot) => {
          // The snapshot goes to the backend that is current after the delay, which may be a new
          // one.
          await alive(lag());
          if (fails(0.03)) throw new TypeError('fetch failed');
          backend.states.recordQueueSnapshot(id, snapshot);
        },
        () => ({}),
      );

      return {
        canvas,
        queue,
        assistant,
        tools,
        workflowId: () => openProject().workflowId,
        openProject(id: string) {
          keep();
          open(id);
        },
        /** Closes the window. Its latest changes are restored when the project is opened again. */
        close() {
          // Saves first, then sets `isClosed`, so that results which still arrive while the queue
          // and the assistant close are held back by `alive`.
          keep();
          isClosed = true;
          queue.close();
          assistant.close();
        },
      };
    },
  });
}
