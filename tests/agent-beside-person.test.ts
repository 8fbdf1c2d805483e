/*
 * Lets a person type in a real page while the assistant's tools change the same canvas, and checks
 * that neither disturbs the other. `create` builds on `call`, which runs a tool inside the page
 * and returns its result; the ids in that result lead to the cards. The page is shared by the
 * tests, and before each one it is reset, the prepared canvas is opened and the agents are loaded
 * into a global that `call` relies on.
 */
import { beforeEach, expect, test } from 'vitest';
import type { AgentCanvasContext } from '../shared/agent/canvas-context.ts';
import type { AgentToolResult } from '../shared/agent/run.ts';
import { openCanvas } from './kit/open-canvas.ts';

const { page, reset, nodes, ...opened } = await openCanvas('canvas=empty&view=300,200,1', {
  initScript: `localStorage.setItem('apiProviders_status', '{"google":{"status":"valid"}}')`,
});
/**
 * Ids come from the optional `createdNodeIds`, so they may be undefined. The default turns that
 * into a string.
 */
const card = (id = '') => opened.card(id);

beforeEach(async () => {
  await reset();
  // The workflow opened here has to be the 'boat' that `call` names as its target.
  await page.evaluate(`(async () => {
    canvas.open(prepared, { workflowId: 'boat', revision: 1 });
    agents = await loadAgents();
  })()`);
});

/**
 * The input becomes part of a script, so it has to survive JSON. The openings are read anew for
 * each call and so belong to the canvas as it is then.
 */
const call = (toolName: string, input: object) =>
  page.evaluate<AgentToolResult>(`agents.assistantTools.executeToolCall(
    { toolCallId: crypto.randomUUID(), toolName: '${toolName}', input: ${JSON.stringify(input)} },
    { runId: 'run', target: { workflowId: 'boat', openings: canvas.getState().openings } },
  )`);
/**
 * `clientRef` is the name under which the new id comes back: `create('boat', …)` is read as
 * `createdNodeIds.boat`.
 */
const create = (clientRef: string, more: object) =>
  call('createNodes', { nodes: [{ clientRef, position: { x: 0, y: 0 }, ...more }] });

test('the person goes on writing while the assistant adds cards', async () => {
  const { createdNodeIds } = await create('boat', { type: 'Image', title: 'Boat' });
  const prompt = card(createdNodeIds?.boat).locator('textarea');
  await prompt.click();
  await page.keyboard.type('A paper boat');
  const rain = await create('rain', { type: 'Text', prompt: 'Rain on a street' });
  await card(rain.createdNodeIds?.rain).waitFor();
  // Goes to whatever has the focus. Had the new card taken it, these words would be missing from
  // the first prompt.
  await page.keyboard.type(' in the rain');
  expect((await nodes()).map((node) => node.prompt)).toEqual([
    'A paper boat in the rain',
    'Rain on a street',
  ]);
});

test('the assistant leaves the words that the person is typing', async () => {
  const { createdNodeIds } = await create('boat', { type: 'Image', title: 'Boat' });
  await card(createdNodeIds?.boat).locator('textarea').click();
  await page.keyboard.type('A paper ');
  const target = { nodeId: createdNodeIds?.boat };
  // One patch with two fates: the prompt is being typed and is left alone with a warning, while
  // the aspect ratio is applied.
  const update = { nodeType: 'Image', target, patch: { prompt: 'A ship', aspectRatio: '9:16' } };
  const updated = await call('updateNodes', { updates: [update] });
  expect(updated).toMatchObject({ ok: true, warnings: [{ code: 'promptIsTyped' }] });
  const nodeIds = [createdNodeIds?.boat];
  // A card whose prompt is still being typed is not queued either, but reported as skipped.
  expect(await call('queueNodes', { nodeIds })).toMatchObject({
    ok: false,
    skippedNodeIds: nodeIds,
  });
  // Completes 'A paper ' to 'A paper boat', which shows that text and cursor have outlived the
  // update.
  await page.keyboard.type('boat');
  expect(await nodes()).toMatchObject([{ prompt: 'A paper boat', aspectRatio: '9:16' }]);
});

test('a new text leaves the cursor where the person asks for more', async () => {
  await page.evaluate(`document.body.append(
    Object.assign(document.createElement('input'), { id: 'question' }),
  )`);
  await page.locator('#question').focus();
  await page.keyboard.type('And then');
  const rain = await create('rain', { type: 'Text', prompt: 'Rain on a street' });
  // Waits until the new card has its text field, the moment at which it could take the focus, and
  // only then types on.
  await expect.poll(() => card(rain.createdNodeIds?.rain).locator('textarea').count()).toBe(1);
  await page.keyboard.type('?');
  await expect.poll(() => page.locator('#question').inputValue()).toBe('And then?');
  // The field was added to the body by this test, so it is also taken away by it.
  await page.locator('#question').evaluate((field) => field.remove());
});

test('the assistant sees what is on the canvas, where the person looks and what can be used', async () => {
  // Gives no aspect ratio except in the words of the prompt. The node is expected to have 9:16 all
  // the same.
  const { createdNodeIds } = await create('boat', { type: 'Image', prompt: 'A boat, 9:16' });
  const context = await page.evaluate<AgentCanvasContext>(
    'agents.buildAgentCanvasContextPayload()',
  );
  const [node] = context.nodes;
  expect(context).toMatchObject({
    workflowId: 'boat',
    selectedNodeIds: [createdNodeIds?.boat],
    recentlyCreatedNodeIds: [createdNodeIds?.boat],
    availableReferenceAssets: [],
    viewport: { width: 1200, height: 800, centerCanvasX: 300, centerCanvasY: 200 },
    queueContext: { isExecuting: false, lastExecutionErrors: [] },
  });
  expect(node).toMatchObject({ calloutCode: '1', aspectRatio: '9:16' });
  const { imageModels, validatedProviderIds } = context.capabilities;
  expect(validatedProviderIds).toEqual(['google']);
  // The model of the new node has to be among those offered to the assistant, so the two parts of
  // the context agree.
  expect(imageModels.map(({ id }) => id)).toContain(node?.imageModel);
});
