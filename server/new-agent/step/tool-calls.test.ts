/*
 * Runs a whole assistant with scripted model answers and looks at the calls that end up waiting
 * for the window. `askFor` starts a run and returns its pending calls, and `askForShapes` reduces
 * those to the aspect ratios of their nodes. The tests thus cover how the user's message changes a
 * call's input or attaches a doubt to it.
 */
import { expect, test } from 'vitest';
import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type { AgentRunAttachment } from '../../../shared/agent/run.ts';
import { startAssistant } from '../../testing/assistant.ts';

const imageModels = [{ id: 'brush', aspectRatios: ['1:1', '3:4', '16:9', '9:16'] }];
const shapes = ['16:9', '1:1', '9:16'];
const node = (aspectRatio: string) => ({ type: 'Image', settings: { aspectRatio } });
const calling = (...nodes: object[]) => ({ name: 'createNodes', input: { nodes } });

/** The tool calls of one answer as they reach the window. */
async function askFor(
  message: string,
  calls: { name: string; input?: object }[],
  attachments: AgentRunAttachment[] = [],
) {
  // The first step offers only `loadSkill`, so the script must answer with it before the calls
  // under test. Once this list is empty, every further request gets `made`.
  const replies = [{ calls: [{ id: 'skill', name: 'loadSkill' }] }];
  // The position serves as the call's id, which keeps the ids distinct within one answer.
  const made = { calls: calls.map((call, place) => ({ ...call, id: `${place}` })) };
  const assistant = startAssistant({ reply: () => replies.shift() ?? made });
  const canvasContext = { nodes: [], capabilities: { imageModels } } as unknown;
  const { runId } = await assistant.startNewAgentRun({
    workflowId: 'harbour',
    chatId: 'chat',
    message,
    attachments,
    canvasContext: canvasContext as AgentCanvasContext,
  });
  const run = assistant.runs.getRun(runId)!;
  // The run goes on after it has been started, so the pending calls are read only once it waits
  // for their results.
  await expect.poll(() => run.status).toBe('waiting_for_tool_results');
  return [...run.pendingToolCalls.values()];
}

async function askForShapes(...given: Parameters<typeof askFor>) {
  const calls = await askFor(...given);
  return calls.flatMap(({ input }) =>
    (input as ReturnType<typeof calling>['input']).nodes.map(
      (one) => (one as ReturnType<typeof node>).settings.aspectRatio,
    ),
  );
}

test('nodes of several shapes stay as the assistant has chosen them, in one call or in many', async () => {
  const message = 'A wide banner, a square post and a 9:16 story';
  expect(await askForShapes(message, [calling(...shapes.map(node))])).toEqual(shapes);
  // The same three shapes, now as three calls with one node each. No single call may be taken for
  // a wish for one node and bent to one shape.
  expect(
    await askForShapes(
      message,
      shapes.map((shape) => calling(node(shape))),
    ),
  ).toEqual(shapes);
});

test('a clear wish for a single node goes before the assistant', async () => {
  const message = 'Make a 9:16 picture of a gull';
  // The message names one picture and one shape, so the model's 16:9 reaches the window as 9:16.
  expect(await askForShapes(message, [calling(node('16:9'))])).toEqual(['9:16']);
});

test('an order and a deletion say what of the message speaks against them', async () => {
  const doubtOf = async (
    message: string,
    name = 'queueNodes',
    attachments: AgentRunAttachment[] = [],
  ) => (await askFor(message, [{ name }], attachments))[0]?.doubt;
  expect(await doubtOf("Make the gull larger, but don't generate it yet")).toBe('declined');
  expect(await doubtOf('Put a gull into it')).toBe('no-new-take');
  expect(await doubtOf('Which model is it made with?')).toBe('no-new-take');
  expect(await doubtOf('Make the gull larger')).toBeUndefined();
  expect(await doubtOf('Delete the gull', 'deleteNodes')).toBeUndefined();
  const brief = [{ kind: 'project-document', name: 'brief.pdf' }];
  for (const name of ['queueNodes', 'deleteNodes']) {
    // With a document attached, even a deletion carries a doubt, while the plain message "Delete
    // the gull" above raises none.
    expect(await doubtOf('Make what the brief asks for', name, brief)).toBe('document');
  }
});
