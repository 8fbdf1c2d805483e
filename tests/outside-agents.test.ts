/*
 * Connects an MCP client to the running application and lets it work on the canvas by calling
 * tools. connectAgent reads address and token from the shell and returns a function through which
 * the tests make their calls; makeFilm builds a whole film with it. The tests share one
 * application, so each has to leave it usable for the next: the first deletes its node, the second
 * empties and closes the prompt, and the last one counts every node on the canvas.
 */
import { setTimeout as pause } from 'node:timers/promises';
import {
  Client,
  type ClientOptions,
  StreamableHTTPClientTransport,
} from '@modelcontextprotocol/client';
import { expect, onTestFinished, test } from 'vitest';
import type { AgentCanvasNode } from '../shared/agent/canvas-context.ts';
import { submissions } from './kit/application.ts';
import { askShell } from './kit/ask-shell.ts';
import { childrenOf } from './kit/children-of.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isShared: true, isSignedIn: true });

// biome-ignore lint/suspicious/noExplicitAny: each call knows what its tool answers
type Outcome = Record<string, any>;

/** An outside agent with the official client, which knows no more than what the person has copied. */
async function connectAgent(clientId: string, options?: ClientOptions) {
  const { window } = running.application;
  // Address and token are read only once the state says connected. After a crash, this is also
  // what waits for the service to return.
  await expect.poll(async () => (await askShell(window, 'mcp-state')).connected).toBe(true);
  const { url, token } = await askShell(window, 'mcp-state');
  const client = new Client({ name: clientId, version: '1' }, options);
  onTestFinished(() => client.close());
  await client.connect(
    new StreamableHTTPClientTransport(new URL(url), {
      requestInit: { headers: { Authorization: `Bearer ${token}` } },
    }),
  );
  return async (name: string, input: object = {}) => {
    const result = await client.callTool({ name, arguments: { ...input, clientId } });
    const { structuredContent, content } = result;
    // A refused call has no structured answer. Its content becomes the text of error, so callers
    // can look into result.error instead of catching.
    return (structuredContent ?? { error: JSON.stringify(content) }) as Outcome;
  };
}

const SHOTS = ['sets off', 'turns in the current', 'meets a drain', 'is lifted out'];

/** As the guide says: one step after the other, and never the same order twice. */
async function makeFilm(call: Awaited<ReturnType<typeof connectAgent>>) {
  const { workflowId } = await call('getCanvas');
  async function act(name: string, input: object) {
    // Repeats the call only while the error says that the assistant is working; a different error
    // fails at the expectation. A success has no error, and String(undefined) doesn't contain the
    // phrase. Nothing but the time limit of the test ends the waiting.
    for (;;) {
      const result = await call(name, { workflowId, ...input });
      // The assistant has the canvas for itself while it works.
      if (!String(result.error).includes('Morly is working')) {
        expect(result, `${name}: ${result.error}`).toMatchObject({ ok: true });
        return result;
      }
      await pause(300);
    }
  }
  async function make(names: string[]) {
    const targets = names.map((clientRef) => ({ clientRef }));
    const { queueRunId } = await act('queueNodes', { targets, mode: 'targets_only' });
    // The first wait has no revision, as the empty string becomes undefined. Later waits hand back
    // the last revision seen, until the run is terminal. Then as many nodes must have succeeded as
    // were named.
    for (let revision = ''; ; ) {
      const afterRevision = revision || undefined;
      const run = await act('waitForQueueRun', { queueRunId, afterRevision });
      if (run.terminal) return expect(run).toMatchObject({ counts: { succeeded: names.length } });
      revision = run.revision;
    }
  }

  // Four shots give eight nodes. The index ties a pair together: picture-0 is later connected to
  // clip-0.
  const nodes = SHOTS.flatMap((shot, index) => [
    { clientRef: `picture-${index}`, type: 'Image', prompt: `A paper boat ${shot}` },
    {
      clientRef: `clip-${index}`,
      type: 'Video',
      prompt: `The boat ${shot}, the camera stays still`,
    },
  ]);
  await act('createNodes', {
    nodes: nodes.map((node) => ({ ...node, title: node.prompt, position: { x: 0, y: 0 } })),
  });
  const connections = SHOTS.map((_, index) => ({
    source: { clientRef: `picture-${index}` },
    target: { clientRef: `clip-${index}` },
  }));
  await act('connectNodes', { connections });
  // The pictures are finished before the clips are queued, because each clip has its picture as
  // source.
  await make(SHOTS.map((_, index) => `picture-${index}`));
  await make(SHOTS.map((_, index) => `clip-${index}`));
}

test('agents find the canvas again after a crash of the process that they talk to', async () => {
  const { process: shell } = running.application;
  const call = await connectAgent('codex-boat');
  const { workflowId } = await call('getCanvas');
  const nodes = [{ clientRef: 'boat', type: 'Image', title: 'Boat', position: { x: 0, y: 0 } }];
  expect(await call('createNodes', { workflowId, nodes })).toMatchObject({ ok: true });

  const answering = childrenOf(shell.pid).find(({ command }) => command.includes('ipc/index'));
  // If no such child was found, the pid is undefined and kill throws, so the test can't pass
  // without a crash.
  process.kill(answering?.pid as number, 'SIGKILL');
  // The old client doesn't recover by itself; a new connection is needed, here under the same
  // clientId.
  await expect(call('getCanvas')).rejects.toThrow();
  const newest = await connectAgent('codex-boat', { versionNegotiation: { mode: 'auto' } });
  expect(await newest('getCanvas')).toMatchObject({ workflowId, nodeCount: 1 });
  // The node is still found by the clientRef given before the crash. Deleting it also clears the
  // canvas for the tests below.
  expect(
    await newest('deleteNodes', { workflowId, targets: [{ clientRef: 'boat' }] }),
  ).toMatchObject({ ok: true });
});

test('an agent opens another project while a cursor rests in a field, but not while somebody writes', async () => {
  const { window } = running.application;
  const call = await connectAgent('codex-boat');
  // The workflowId is asked for on each call, since a created project changes which canvas is
  // open.
  const createProject = async () =>
    call('createProject', { workflowId: (await call('getCanvas')).workflowId, title: 'Kites' });
  await window.getByTestId('ask-morly-button').click();
  await window.locator('[data-testid=new-agent-prompt-input]:focus').waitFor();
  // The field has the cursor but no text, so the project may open. The same call is refused once
  // "A kite" stands there.
  expect(await createProject()).toMatchObject({ ok: true });
  await window.keyboard.type('A kite');
  expect((await createProject()).error).toContain('The user is writing');
  await window.getByTestId('new-agent-prompt-input').fill('');
  await window.getByTestId('new-agent-close').click();
});

test('an agent makes a film on the canvas on which a person and the assistant work', async () => {
  const { window } = running.application;
  const call = await connectAgent('codex-boat');
  async function workAsPerson() {
    await window.getByTestId('ask-morly-button').click();
    await window.getByTestId('new-agent-prompt-input').fill('sandbox:answer');
    await window.getByTestId('new-agent-send-button').click();
    await window.getByTestId('new-agent-agree').click();
    await window.getByTestId('toolbar-add').click();
    await window.getByTestId('node-library-item-text-node').click();
    await window.getByText('Write your own content').click();
    await window.keyboard.type('Ideas for the next film: a kite');
    await window.getByRole('log').getByText('Mind the storm drain.').waitFor();
  }
  // Both run at the same time on purpose: the assistant's turn and the person's typing fall into
  // the agent's work, which is where act has to wait.
  await Promise.all([makeFilm(call), workAsPerson()]);

  const { context, nodeCount } = await call('getCanvas');
  // Four pictures, four clips and the person's note make 9. Only the first eight are generated and
  // reach success.
  expect(nodeCount).toBe(9);
  const all: AgentCanvasNode[] = context.nodes;
  expect(all.filter(({ status }) => status === 'success')).toHaveLength(8);
  const [note] = all.filter(({ type }) => type === 'Text');
  const details = await call('getNodeDetails', {
    workflowId: (await call('getCanvas')).workflowId,
    nodeIds: [note?.id],
  });
  expect(details.nodes).toMatchObject([{ prompt: 'Ideas for the next film: a kite' }]);
  for (const shot of SHOTS) {
    // Looks for the prompt of the picture, which differs from that of its clip. One submission
    // each means that neither a repeated call nor the run of the clips ordered a picture again.
    expect(await submissions(running.profile, `A paper boat ${shot}`)).toBe(1);
  }
}, 600_000);
