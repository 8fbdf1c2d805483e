/*
 * Plays whole conversations against an assistant whose model replies are scripted, and checks what
 * the model is told in a later turn. The helper sends each message to the same chat and records
 * every request, so a test can compare the latest request with what was said before. Tests wait
 * for a run to reach its state before they send the next message, because a run goes on after it
 * was started.
 */
import { expect, test, vi } from 'vitest';
import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type { AgentRunAttachment } from '../../../shared/agent/run.ts';
import { askAssistant, type Reply, startAssistant, tokenOf } from '../../testing/assistant.ts';
import type { ModelRequest } from '../model-parts.ts';

const loadSkill: Reply = { calls: [{ id: 'skill', name: 'loadSkill' }] };

/** A conversation in which each turn reads a skill and then answers. */
function converse(...answers: Reply[]) {
  const asked: ModelRequest[] = [];
  // Each turn takes two model steps, so two answers make four replies: skill, answer, skill,
  // answer. A request beyond the script would get undefined.
  const replies = answers.flatMap((answer) => [loadSkill, answer]);
  const assistant = startAssistant({
    reply(request) {
      asked.push(request);
      return replies.shift()!;
    },
  });
  return {
    ...assistant,
    async ask(message: string, attachments: AgentRunAttachment[] = [], replacesRunId = '') {
      const canvasContext = { nodes: [] as unknown } as AgentCanvasContext;
      const { runId } = await assistant.startNewAgentRun({
        workflowId: 'boat',
        chatId: 'chat',
        message,
        attachments,
        replacesRunId,
        canvasContext,
        idToken: tokenOf('ada'),
      });
      return assistant.runs.getRun(runId)!;
    },
    /** The conversation that the model received in its latest step. */
    told: () =>
      asked.at(-1)!.messages.flatMap(({ content }) => (typeof content === 'string' ? content : [])),
  };
}

test.each([
  ['the person stops', 'cancelled'],
  ['breaks off', 'failed'],
] as const)('an answer that %s is known in the next turn', async (_, status) => {
  // The first answer sends its text and then either hangs or loses the connection, so the words
  // are there without a regular end.
  const { runs, cancelNewAgentRun, ask, told } = converse(
    {
      text: 'One. Two. Three. ',
      ...(status === 'cancelled' ? { isStuck: true } : { isLost: true }),
    },
    { text: 'Four.' },
  );
  const run = await ask('Count to ten');
  // The stuck answer stays at its last delta, while the lost one ends in an error. Cancelling
  // before the delta has arrived would leave no partial answer to remember.
  await expect.poll(() => run.events.at(-1)?.type).toMatch(/assistant_delta|run_error/);
  if (status === 'cancelled') cancelNewAgentRun(run.runId);
  expect(run.status).toBe(status);
  const next = await ask('Go on');
  await expect.poll(() => next.status).toBe('completed');
  // The step that read the skill doesn't show up, since told keeps messages with plain string
  // content and passes over the others.
  expect(told()).toEqual(['Count to ten', 'One. Two. Three. ', 'Go on']);
  expect(runs.getRun(run.runId)?.transcript.map(({ content }) => content)).toEqual(
    told().slice(0, 2),
  );
});

test('a message that was edited no longer counts, nor does its answer', async () => {
  const { runs, ask, told } = converse({ text: 'A ship.' }, { text: 'Red.' }, { text: 'Blue.' });
  const first = await ask('What is it?');
  await expect.poll(() => first.status).toBe('completed');
  const second = await ask('Which colour?');
  await expect.poll(() => second.status).toBe('completed');
  // Replaces the second run, so the question about the colour and its answer 'Red.' must both be
  // gone.
  const edited = await ask('Which colour has the sea?', [], second.runId);
  await expect.poll(() => edited.status).toBe('completed');
  expect(told()).toEqual(['What is it?', 'A ship.', 'Which colour has the sea?']);
  const kept = runs.listRuns({ conversationId: 'chat' }).map(({ message }) => message);
  expect(kept).toEqual(['What is it?', 'Which colour has the sea?']);
});

test('what was attached can be found again one question later', async () => {
  const url = '/library/images/hat.png';
  const hat = { id: 'u', name: 'hat.png', mediaType: 'image/png', imageUrls: [url] };
  const clip = { id: 'v', name: 'sea.mp4', nodeId: 'n1', videoUrl: '/library/videos/sea.mp4' };
  const { ask, told } = converse({ text: 'A hat.' }, { text: 'The sea.' }, { text: 'Tea.' });
  // The second turn has no words at all, just the clip.
  for (const [message, attachments] of [
    ['What is this?', [hat]],
    ['', [clip]],
    ['And what is written on it?', []],
  ] as const) {
    const run = await ask(message, [...attachments]);
    await expect.poll(() => run.status).toBe('completed');
  }
  // Questions and answers alternate, so the places skipped here are the two answers.
  const [first, , second, , third] = told();
  expect(first).toMatch(
    /^What is this\?\n\nAttached image: hat\.png\. nodeId: u\..* imageUrl: \/library\/images\/hat\.png\. Use read_image/,
  );
  // With an empty message the description starts the text, without the blank line that follows the
  // words in the first turn.
  expect(second).toMatch(/^Attached canvas video: sea\.mp4\. nodeId: n1\..*sea\.mp4/);
  expect(third).toBe('And what is written on it?');
});

test('a conversation is named once, however soon its next message comes', async () => {
  // The title stays open until both messages were sent, so the second one arrives while the first
  // naming is still under way.
  const naming = Promise.withResolvers<string>();
  const generateConversationTitle = vi.fn(() => naming.promise);
  const services = { generateConversationTitle };
  // Every reply asks for the skill again, so the runs don't come to an answer, and the test
  // cancels them.
  const assistant = startAssistant({ reply: () => loadSkill, services });
  const first = await askAssistant(assistant);
  assistant.cancelNewAgentRun(first.runId);
  const second = await askAssistant(assistant, 'A red one');
  assistant.cancelNewAgentRun(second.runId);
  naming.resolve('Red paper boat');
  await expect.poll(() => assistant.runs.findConversationTitle('chat')).toBe('Red paper boat');
  expect(generateConversationTitle).toHaveBeenCalledOnce();
});
