/*
 * Sends requests to the MCP canvas handler and checks its answers. The agent tools are the real
 * ones and work on a canvas from `openWithAgent`, while saving, opening and listing projects are
 * played by a small window object. Tests steer that object through the mutable `state`, so a save
 * can fail, hang or be interrupted halfway. A request ends in one of two ways: it rejects when the
 * handler turns it down, or it resolves with `ok: false` when the answer still has something to
 * tell, such as what was already applied.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type { McpCanvasRequest } from '../../../shared/mcp/types.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { EMPTY_DOCUMENT } from '../../document/document.ts';
import { CAPABILITIES } from '../../document/transactions/testing.ts';
import { buildAgentCanvasContext } from '../canvas-snapshot.ts';
import { createAgentCanvasTools } from '../canvas-tools.ts';
import { openWithAgent } from '../testing.ts';
import { createMcpCanvasHandler } from './canvas-handler.ts';
import type { McpCanvasWindow } from './canvas-window.ts';

beforeEach(() => {
  vi.spyOn(console, 'debug').mockReturnValue();
});

/**
 * Opens a window on the given nodes. The window's functions read `state` at each call, so a test
 * may change a flag between two requests.
 */
async function openWindow(nodes: WorkflowNode[] = []) {
  const { canvas, queue } = await openWithAgent(nodes);
  const library = new Map([['other', 'Other']]);
  const state = {
    accountId: 'ada' as string | undefined,
    isMorlyRunning: false,
    isCanvasInUse: false,
    isPersonWriting: false,
    /** Runs while a project is being saved or opened. */
    meanwhile: (): unknown => undefined,
    canSave: true,
    saves: 0,
  };
  const show = (workflowId: string) =>
    canvas.open({ ...EMPTY_DOCUMENT, title: library.get(workflowId) ?? '' }, { workflowId });
  const window: McpCanvasWindow = {
    canvas,
    project: {
      // The attempt is counted even if it fails. The version is marked as saved before `meanwhile`
      // runs, so whatever `meanwhile` edits is newer than the save, and a `meanwhile` that never
      // settles hangs a save whose mark is already set.
      async save() {
        state.saves += 1;
        const { version, workflowId = 'new' } = canvas.getState();
        if (state.canSave) canvas.saved({ workflowId, revision: state.saves, version });
        await state.meanwhile();
        const answer = { success: true, id: workflowId, revision: 1, updatedAt: '' } as const;
        return state.canSave ? answer : undefined;
      },
      async ensureWorkflowSaved() {
        // Saves only a canvas that has no id yet; `save` then gives it the id 'new'.
        return canvas.getState().workflowId ?? (await this.save())?.id;
      },
      async createEmpty(title) {
        library.set('made', title);
        return 'made';
      },
      // An unknown project is turned down before `mayLeave` is asked, and the canvas is replaced
      // only once both checks have passed.
      async open(workflowId, mayLeave = () => true) {
        if (!library.has(workflowId) || !mayLeave()) return false;
        show(workflowId);
        return true;
      },
    },
    getAccountId: () => state.accountId,
    isMorlyRunning: () => state.isMorlyRunning,
    isCanvasInUse: () => state.isCanvasInUse,
    isPersonWriting: () => state.isPersonWriting,
    async describe() {
      const { workflowId = '', title, nodes, groups, selectedNodeIds } = canvas.getState();
      return buildAgentCanvasContext({
        workflowId,
        workflowTitle: title,
        nodes,
        groups,
        selectedNodeIds,
        recentlyCreatedNodeIds: [],
        availableReferenceAssets: [],
        capabilities: CAPABILITIES,
        viewport: {} as AgentCanvasContext['viewport'],
      });
    },
    // One project more than a page of 50 holds, so the first page has a successor. The one at
    // index 3 is the open project 'w'.
    listProjects: async ({ offset, limit }) =>
      Array.from({ length: 51 }, (_, index) => ({
        id: index === 3 ? 'w' : `p${index}`,
        nodeCount: 0,
        imageUrls: [],
      })).slice(offset, offset + limit),
    createTools: () =>
      createAgentCanvasTools({
        canvas,
        queue,
        getCapabilities: () => CAPABILITIES,
        getReferenceAssets: () => [],
        findRefusal: () => undefined,
        findWrittenNodeId: () => undefined,
        findUnfinishedNodeId: () => undefined,
      }),
    focusNodes: (ids) => canvas.select(ids),
  };
  const handle = createMcpCanvasHandler(window);
  let requests = 0;
  // Each request gets an id of its own, and half a minute to finish unless `more` says otherwise.
  const ask = (toolName: string, input: object = {}, more: Partial<McpCanvasRequest> = {}) => {
    requests += 1;
    return handle({
      id: `request-${requests}`,
      toolName,
      input: { ...input },
      workflowId: 'w',
      clientId: 'default',
      expiresAt: Date.now() + 30_000,
      ...more,
    });
  };
  return { canvas, state, ask, library };
}

const entry = (clientRef: string) => ({ clientRef, type: 'Image', position: { x: 0, y: 0 } });
const toText = (source: string, nodeId: string) => ({
  connections: [{ source: { clientRef: source }, target: { nodeId } }],
});

test('an agent makes and connects nodes by its own names, and each change is saved', async () => {
  const { ask, state, canvas } = await openWindow([makeNode('old')]);
  // The `clientId` inside the input has no effect on whose name 'hero' becomes: the request itself
  // comes from 'default', and 'default' can use the name below.
  const made = await ask('createNodes', { nodes: [entry('hero')], workflowId: 'w', clientId: 'x' });
  expect(made).toMatchObject({
    ok: true,
    workflowId: 'w',
    createdNodeIds: { hero: expect.any(String) },
  });
  expect(made).not.toHaveProperty('nodes');
  expect(state.saves).toBe(1);
  // Names belong to one client, so another client can't reach the node as 'hero'.
  const strange = await ask('connectNodes', toText('hero', 'old'), { clientId: 'somebody else' });
  expect(strange).toMatchObject({ ok: false });
  expect(await ask('connectNodes', toText('hero', 'old'))).toMatchObject({ ok: true });
  expect(canvas.getNode('old')?.parentIds).toHaveLength(1);

  await ask('openProject', { projectId: 'other' });
  // The project id is 'w' again, but the node behind 'hero' isn't in this document, so the name
  // leads nowhere.
  canvas.open({ ...EMPTY_DOCUMENT, nodes: [makeNode('old')] }, { workflowId: 'w' });
  expect(await ask('connectNodes', toText('hero', 'old'))).toMatchObject({ ok: false });
});

// These requests reject instead of resolving with `ok: false`. One unknown id is enough to refuse
// the whole `focusNodes` call, although 'a' exists.
test.each<[string, object, Partial<McpCanvasRequest>, string]>([
  ['getCanvas', {}, { expiresAt: 1 }, 'expired before execution'],
  ['getCanvas', {}, { workflowId: 'gone' }, 'The active canvas changed.'],
  ['createNodes', {}, { workflowId: undefined }, 'Provide the active workflowId'],
  ['focusNodes', { nodeIds: ['a', 'gone'] }, {}, 'focusNodes requires'],
  ['deleteEverything', {}, {}, 'Unknown canvas tool: deleteEverything'],
])('%s %o %o is refused', async (toolName, input, more, message) => {
  const { ask } = await openWindow([makeNode('a')]);
  await expect(ask(toolName, input, more)).rejects.toThrow(message);
});

test('what was changed is told as changed, whatever happens before it is saved', async () => {
  const { ask, state, canvas } = await openWindow();
  state.canSave = false;
  expect(await ask('createNodes', { nodes: [entry('a')] })).toMatchObject({
    ok: false,
    applied: true,
    createdNodeIds: { a: expect.any(String) },
    error: expect.stringContaining('Do not repeat the mutation'),
  });
  state.canSave = true;
  // The account disappears during the save, when the node is already on the canvas, so the answer
  // must still say that the change was applied.
  state.meanwhile = () => {
    state.accountId = undefined;
  };
  expect(await ask('createNodes', { nodes: [entry('b')] })).toMatchObject({
    ok: false,
    applied: true,
    error: expect.stringMatching(/account changed.* Do not repeat an applied mutation/),
  });
  // Neither failure took its node back, which is why repeating a call would create the node twice.
  expect(canvas.getState().nodes).toHaveLength(2);
  await expect(ask('getCanvas')).rejects.toThrow('Sign in to Morlavex');
});

test('an agent hears of what it has queued before its time is up, though the save hangs', async () => {
  const { ask, state } = await openWindow([makeNode('a')]);
  // This save never settles, so the answer can't wait for it and has to come within the 1200 ms of
  // the request.
  state.meanwhile = () => new Promise(() => {});
  const input = { nodeIds: ['a'], mode: 'targets_only' };
  expect(await ask('queueNodes', input, { expiresAt: Date.now() + 1200 })).toMatchObject({
    ok: false,
    applied: true,
    queuedNodeIds: ['a'],
    queueRunId: expect.any(String),
  });
});

test('the graph rests while something is being generated, but can be looked at', async () => {
  const { ask, canvas } = await openWindow([makeNode('a')]);
  // The status alone marks the node as being generated; no job is started for it.
  canvas.changeWithoutUndo({ kind: 'patch', id: 'a', patch: { status: 'queued' } });
  await expect(ask('createNodes', { nodes: [entry('b')] })).rejects.toThrow('editing the graph');
  await expect(ask('openProject', { projectId: 'other' })).rejects.toThrow('switching projects');
  expect(await ask('readImageNodes', { nodeIds: ['a'] })).toMatchObject({ images: [{}] });
});

test('a canvas that was never saved gets its id with the first look', async () => {
  const { ask, canvas, state } = await openWindow();
  // Opened without a `workflowId`, the canvas counts as never saved. Listing projects leaves it
  // so, while `getCanvas` needs an id and therefore saves.
  canvas.open(EMPTY_DOCUMENT);
  const asked = { workflowId: undefined };
  expect(await ask('listProjects', {}, asked)).toMatchObject({ activeProjectId: null });
  expect(state.saves).toBe(0);
  expect(await ask('getCanvas', {}, asked)).toMatchObject({ ok: true, workflowId: 'new' });
});

test('projects come page by page', async () => {
  const { ask } = await openWindow();
  const { projects, pagination } = await ask('listProjects');
  expect((projects as { active: boolean }[]).filter(({ active }) => active)).toHaveLength(1);
  expect(pagination).toEqual({ offset: 0, limit: 50, hasMore: true, nextOffset: 50 });
  // From offset 50 just one of the 51 projects is left, so there is no further page.
  expect(await ask('listProjects', { offset: 50 })).toMatchObject({
    pagination: { hasMore: false, nextOffset: null },
  });
});

test('another project opens only when the open one can spare the canvas', async () => {
  const { ask, canvas, state, library } = await openWindow([makeNode('a')]);
  // Each obstacle is set alone and cleared again, which shows that any one of them is enough to
  // refuse.
  for (const obstacle of ['isMorlyRunning', 'isCanvasInUse', 'isPersonWriting'] as const) {
    state[obstacle] = true;
    await expect(ask('createProject', { title: 'Boat' })).rejects.toThrow(/Wait until/);
    state[obstacle] = false;
  }
  // `createEmpty` would have added 'made' to the library, so the refusal came before a project was
  // created.
  expect(library.has('made')).toBe(false);
  // The edit lands after the save has marked its version, so leaving now would lose it.
  state.meanwhile = () => canvas.edit({ kind: 'title', title: 'In the middle of something' });
  await expect(ask('openProject', { projectId: 'other' })).rejects.toThrow(
    'changed while switching',
  );
  state.meanwhile = () => {};
  // A project that can't be found is told as an answer, not thrown.
  expect(await ask('openProject', { projectId: 'gone' })).toMatchObject({
    ok: false,
    opened: false,
  });

  expect(await ask('createProject', { title: 'Boat' })).toEqual({
    ok: true,
    projectId: 'made',
    workflowId: 'made',
    title: 'Boat',
    nodeCount: 0,
    created: true,
    opened: true,
  });
});
