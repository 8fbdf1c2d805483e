/*
 * Tests the chat model through `createChatModel`, with a function in place of the gateway. Most
 * tests describe an answer as a list of choices, which `stream` encodes as server events, cuts
 * into small pieces and reads back as model parts. The others check the body that is sent, or feed
 * the model an answer without an end.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { messageOf } from '../../../shared/failure.ts';
import type { ModelMessage, ModelPart, ModelRequest } from '../model-parts.ts';
import { createChatModel } from './chat-model.ts';

/**
 * The strict schema makes a missing, mistyped or additional field an error, which the tests of
 * invalid calls rely on.
 */
const tools = {
  place: { description: 'Places a node', inputSchema: z.strictObject({ title: z.string() }) },
};
/**
 * One streamed piece of a tool call. `index` and `id` may be undefined, in which case
 * `JSON.stringify` leaves them out, as if the gateway hadn't sent them.
 */
const call = (
  index: number | undefined,
  id: string | undefined,
  name: string,
  written: string,
) => ({
  delta: { tool_calls: [{ index, id, function: { name, arguments: written } }] },
});
/**
 * Without this choice an answer counts as broken off, so streams that should succeed end with it.
 */
const finish = { delta: {}, finish_reason: 'tool_calls' };

/** Returns the choices as an event stream that arrives in pieces of a few bytes. */
async function stream(choices: object[], request: Partial<ModelRequest> = {}, end = '[DONE]') {
  // The events are separated by CRLF and preceded by a comment line, which the reader has to skip.
  // `end` replaces the closing `[DONE]`, so that a test can finish with a cut or failing event.
  const events = choices.map((choice) => JSON.stringify({ id: 'answer', choices: [choice] }));
  const text = [': keep-alive', ...[...events, end].map((one) => `data: ${one}`)].join('\r\n\r\n');
  const bytes = new TextEncoder().encode(`${text}\r\n\r\n`);
  const body = new ReadableStream({
    start(controller) {
      // Pieces of seven bytes split lines, JSON and possibly a letter such as "ö", which takes two
      // bytes in UTF-8. The reader must therefore join the bytes before it interprets them.
      for (let at = 0; at < bytes.length; at += 7) controller.enqueue(bytes.slice(at, at + 7));
      controller.close();
    },
  });
  const model = createChatModel('model', async () => new Response(body));
  const parts: ModelPart[] = [];
  for await (const part of model.stream({ messages: [], tools, ...request })) parts.push(part);
  return parts;
}
/**
 * Invalid calls are included, since they have the same type and differ only in `invalid` and
 * `error`.
 */
const callsOf = (parts: ModelPart[]) => parts.filter((part) => part.type === 'tool-call');

test('tells thoughts, words and calls apart, in their order', async () => {
  // The empty content of the first delta must yield no part. Both names for the reasoning field
  // feed one passage, and the second piece of the call has neither an id nor a name, so it must be
  // joined to the first.
  const parts = await stream([
    { delta: { role: 'assistant', content: '' } },
    { delta: { reasoning_content: 'Schön ' } },
    { delta: { reasoning: 'so' } },
    { delta: { content: 'Wörter' } },
    call(0, 'a', 'place', '{"ti'),
    call(0, undefined, '', 'tle":"Boat"}'),
    finish,
  ]);
  expect(parts).toEqual([
    { type: 'start' },
    { type: 'start-step' },
    { type: 'reasoning-start', id: 'reasoning-1' },
    { type: 'reasoning-delta', id: 'reasoning-1', text: 'Schön ' },
    { type: 'reasoning-delta', id: 'reasoning-1', text: 'so' },
    { type: 'reasoning-end', id: 'reasoning-1' },
    { type: 'text-delta', text: 'Wörter' },
    { type: 'tool-input-delta' },
    { type: 'tool-input-delta' },
    { type: 'tool-call', toolCallId: 'a', toolName: 'place', input: { title: 'Boat' } },
    expect.objectContaining({ type: 'finish-step', finishReason: 'tool_calls' }),
  ]);
});

test('keeps calls apart whose numbers are all alike or missing', async () => {
  // The index can't tell the calls apart here, so the id must: both pieces with "a" form
  // `{"title":"1"}`, and "b" begins a second call.
  for (const index of [0, undefined]) {
    const parts = await stream([
      call(index, 'a', 'place', '{"title":'),
      call(index, 'a', 'place', '"1"}'),
      call(index, 'b', 'place', '{"title":"2"}'),
      finish,
    ]);
    expect(callsOf(parts).map(({ input }) => input)).toEqual([{ title: '1' }, { title: '2' }]);
  }
});

test('gives every call of a run an id of its own', async () => {
  const messages: ModelMessage[] = [
    {
      role: 'assistant',
      content: [{ type: 'tool-call', toolCallId: 'call_0', toolName: 'place', input: {} }],
    },
  ];
  // `call_0` is already used in the conversation and must be replaced, while "b" is new and stays.
  // The arguments lack the title, which doesn't matter here because only the ids are compared.
  const again = [call(0, 'call_0', 'place', '{}'), call(1, 'b', 'place', '{}'), finish];
  const [renamed, kept] = callsOf(await stream(again, { messages }));
  expect(renamed?.toolCallId).toMatch(/^call_.{36}$/);
  expect(kept?.toolCallId).toBe('b');
});

// The columns are the tool's name, the arguments as written, the input expected back and a part of
// the reason. Arguments that can't be parsed come back as the raw string, others as the parsed
// value. The name "constructor" is one that every plain object inherits, so a careless lookup in
// `tools` would find something.
test.each([
  ['place', '{"title": "Bo', '{"title": "Bo', 'not valid JSON'],
  ['place', '{"title":1}', { title: 1 }, 'title'],
  ['constructor', '{}', {}, 'There is no tool "constructor" in this step. Available: place.'],
])('%s(%s) comes back as an invalid call', async (name, written, input, reason) => {
  const [invalid] = callsOf(await stream([call(0, 'a', name, written), finish]));
  expect(invalid).toMatchObject({ toolName: name, input, invalid: true });
  expect(String(invalid?.error)).toContain(reason);
});

test('takes no more calls at once than anybody means', async () => {
  // Tests both sides of the limit: 129 calls are refused, and 128 pass. Dropping the first one
  // also shows that the numbers needn't begin at 0.
  const many = Array.from({ length: 129 }, (_, index) => call(index, `${index}`, 'place', '{}'));
  await expect(stream([...many, finish])).rejects.toMatchObject({ code: 'ANSWER_TOO_LARGE' });
  expect(callsOf(await stream([...many.slice(1), finish]))).toHaveLength(128);
});

test('tells a model that writes nonsense without end only the first of what is wrong', async () => {
  const list = { description: '', inputSchema: z.object({ names: z.array(z.string()) }) };
  // This makes 10,001 numbers where strings are expected, so each entry is wrong. The message must
  // name the first, `names[0]`, and stay short.
  const written = `{"names":[${'1,'.repeat(10_000)}1]}`;
  const parts = await stream([call(0, 'a', 'list', written), finish], { tools: { list } });
  const message = messageOf(callsOf(parts)[0]?.error);
  expect(message).toContain('names[0]');
  expect(message.length).toBeLessThan(2000);
});

test('an answer that ends before its end calls nothing', async () => {
  // The call itself is whole, but the last event is cut and no finish reason has arrived. The
  // whole read must fail, so that the call is never handed out.
  const cut = stream([call(0, 'a', 'place', '{"title":"Boat"}')], {}, '{"choices":[{"del');
  await expect(cut).rejects.toMatchObject({
    message: expect.stringContaining('network'),
    code: 'MODEL_ANSWER_LOST',
  });
});

test('what breaks off after the last word is whole', async () => {
  // The same kind of cut is harmless here, because the finish reason came first and only the usage
  // is lost.
  const parts = await stream([{ delta: { content: 'Done' } }, finish], {}, '{"usa');
  expect(parts.at(-1)).toMatchObject({ type: 'finish-step' });
});

test('an error in the middle of an answer keeps its kind and status', async () => {
  // The code is a string on purpose, since the expected status is the number 429.
  const error = { message: 'Budget has been exceeded', type: 'budget_exceeded', code: '429' };
  await expect(stream([], {}, JSON.stringify({ error }))).rejects.toMatchObject({
    message: error.message,
    statusCode: 429,
    data: { type: error.type },
  });
});

test('writes the conversation as the gateway reads it', async () => {
  let sent: unknown;
  const model = createChatModel('model', async (body) => {
    // The round trip through JSON compares what would really be sent, without fields that are
    // undefined.
    sent = JSON.parse(JSON.stringify(body));
    return Response.json({
      choices: [{ message: { content: [{ text: 'A ' }, { text: 'boat' }] } }],
    });
  });
  const toolCall = { type: 'tool-call', toolCallId: 'a', toolName: 'place' } as const;
  // The earlier call's input is a broken string instead of an object, as an invalid call leaves it
  // behind. It must be sent wrapped as `{"input": …}`.
  const answer = await model.answer({
    system: 'Be kind.',
    messages: [
      {
        role: 'user',
        content: [
          { type: 'text', text: 'Look' },
          { type: 'file', data: 'data:image/png;base64,AA', mediaType: 'image/png' },
          { type: 'file', data: 'data:video/mp4;base64,AA', mediaType: 'video/mp4' },
        ],
      },
      { role: 'assistant', content: [{ ...toolCall, input: '{"title": "Bo' }] },
      {
        role: 'tool',
        content: [
          { ...toolCall, type: 'tool-result', output: { type: 'json', value: { ok: false } } },
        ],
      },
    ],
    tools,
    forcedTool: 'place',
    reasoning: 'low',
    maxTokens: 24,
    body: { user: 'ada' },
  });
  expect(answer).toBe('A boat');
  const schema = { type: 'object', properties: { title: { type: 'string' } }, required: ['title'] };
  // The body is compared as a whole, so an unexpected field would fail the test too, such as
  // `stream`, which only streamed requests have.
  expect(sent).toEqual({
    model: 'model',
    messages: [
      { role: 'system', content: 'Be kind.' },
      {
        role: 'user',
        content: [
          { type: 'text', text: 'Look' },
          { type: 'image_url', image_url: { url: 'data:image/png;base64,AA' } },
          { type: 'file', file: { file_data: 'data:video/mp4;base64,AA' } },
        ],
      },
      {
        role: 'assistant',
        content: null,
        tool_calls: [
          {
            id: 'a',
            type: 'function',
            function: { name: 'place', arguments: JSON.stringify({ input: '{"title": "Bo' }) },
          },
        ],
      },
      { role: 'tool', tool_call_id: 'a', content: '{"ok":false}' },
    ],
    tools: [
      {
        type: 'function',
        function: {
          name: 'place',
          description: 'Places a node',
          parameters: { ...schema, additionalProperties: false },
        },
      },
    ],
    tool_choice: { type: 'function', function: { name: 'place' } },
    reasoning_effort: 'low',
    max_tokens: 24,
    user: 'ada',
  });
});

// The last two cases never complete an event: one has no line break at all, the other no blank
// line after its data. The limit must therefore also hold for data that is still being collected.
test.each([
  ['words', (text: string) => `data: {"choices":[{"delta":{"content":"${text}"}}]}\n\n`],
  [
    'calls',
    (text: string) => `data: {"choices":[${JSON.stringify(call(0, 'a', 'place', text))}]}\n\n`,
  ],
  ['one line', (text: string) => `data: ${text}`],
  ['one event', (text: string) => `data: ${text}\n`],
])('ends an answer that goes on for ever in %s', async (_, wordPiece) => {
  // Each piece carries 50,000 characters of text, so the bound of 4,000,000 bytes below allows
  // fewer than 80 pieces.
  const piece = new TextEncoder().encode(wordPiece('rain '.repeat(10_000)));
  let sent = 0;
  const body = new ReadableStream({
    // The stream calls this only when its queue has room, so `sent` shows how far the reader went
    // before it gave up.
    pull(controller) {
      sent += piece.length;
      controller.enqueue(piece);
    },
  });
  const model = createChatModel('model', async () => new Response(body));
  const read = async () => {
    // The empty loop body just drains the stream until it throws.
    for await (const _part of model.stream({ messages: [], tools }));
  };
  await expect(read()).rejects.toMatchObject({ code: 'ANSWER_TOO_LARGE' });
  expect(sent).toBeLessThan(4_000_000);
});
