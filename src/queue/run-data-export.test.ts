/*
 * Builds the report text from small made-up nodes, log entries and jobs, parses it again and
 * compares the result. The two makers plant the same prompt phrase in a node and in a request
 * payload, so a single search of the whole text shows whether a prompt got through. The later
 * tests cover empty data, the shape of addresses and the limit on length.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import type { ApiLogEntry } from '../backend/call-log/entries.ts';
import { buildRunDataExport } from './run-data-export.ts';

const node = (fields: object) =>
  ({
    id: 'n1',
    type: 'Image',
    status: 'idle',
    prompt: 'my secret film',
    ...fields,
  }) as WorkflowNode;
const entry = (fields: object) =>
  ({
    id: 'e1',
    timestamp: '2026-12-30T10:00:00.000Z',
    operation: 'Generate image',
    method: 'POST',
    url: '/api/generate-image',
    status: null,
    ok: false,
    durationMs: 12,
    outcome: 'Failed',
    requestPayload: '{"prompt":"my secret film"}',
    ...fields,
  }) as ApiLogEntry;

test('tells how a run went, and nothing of what was asked for', () => {
  const text = buildRunDataExport({
    logs: [entry({ providerId: 'pika', error: 'Refused: api_key=12345' })],
    nodes: [
      node({
        status: 'error',
        imageModel: 'brush',
        videoModel: 'lens',
        variationCount: 2,
        generationErrorDetails: { providerId: 'pika', modelId: 'brush-2', code: 'E1' },
        errorMessage: `data:${'x'.repeat(95)}`,
        parentIds: ['a', 'b'],
      }),
      node({ id: 'n2', videoModel: 'lens' }),
    ],
    queue: [
      { nodeId: 'n1', runId: 'r', jobId: 'j', record: { prompt: 'my secret film' } },
    ] as never,
    workflowId: 'film',
  });
  // The phrase is in the node, the payload and the job's record, and the number is in the log
  // entry's error, so this covers every source at once.
  expect(text).not.toMatch(/secret film|12345/);
  // The time of copying differs with each call, so it is taken out before the rest is compared
  // exactly.
  const { copiedAt, nodes, runs, ...rest } = JSON.parse(text);
  expect(new Date(copiedAt).toISOString()).toBe(copiedAt);
  expect(rest).toEqual({
    schemaVersion: 1,
    app: 'Morlavex',
    workflowId: 'film',
    queue: [{ nodeId: 'n1', runId: 'r', jobId: 'j' }],
  });
  // The first node has both an image model and a failure that names a model, and the failure's
  // wins. The message is 5 + 95 = 100 characters long.
  expect(nodes).toMatchObject([
    {
      provider: 'pika',
      model: 'brush-2',
      errorCode: 'E1',
      error: '[data URL omitted: 100 chars]',
      settings: { variations: 2 },
      inputs: { parents: 2, references: 0 },
    },
    { model: 'lens', inputs: { parents: 0, references: 0 } },
  ]);
  expect(runs).toMatchObject([
    { provider: 'pika', status: null, error: 'Refused: api_key=[redacted]' },
  ]);
});

test('without anything to tell, the lists are empty', () => {
  const { copiedAt: _, ...told } = JSON.parse(buildRunDataExport({ logs: [], workflowId: '' }));
  expect(told).toEqual({ schemaVersion: 1, app: 'Morlavex', nodes: [], runs: [], queue: [] });
});

// The last address can't be parsed even with a base, so just its query is cut off.
test.each([
  ['http://127.0.0.1:3001/api/generate-video?token=1', '/api/generate-video'],
  ['/api/generate-image?x=1', '/api/generate-image'],
  ['ipc://morlavex:generate-image', 'ipc://morlavex:generate-image'],
  ['http://[broken?x=1', 'http://[broken'],
])('%s went by %s', (url, transport) => {
  const { runs } = JSON.parse(buildRunDataExport({ logs: [entry({ url })] }));
  expect(runs[0].transport).toBe(transport);
});

test('where there is too much to tell, the newest generations are told', () => {
  // Fifty errors of 9000 characters each come to 450,000 before redaction, well over the limit.
  const logs = Array.from({ length: 50 }, (_, i) =>
    entry({ id: `e${i}`, error: 'no '.repeat(3000) }),
  );
  const text = buildRunDataExport({ logs }, 131_072);
  const { runs } = JSON.parse(text);
  expect(text.length).toBeLessThanOrEqual(131_072);
  // Guards against meeting the limit by dropping nearly everything.
  expect(runs.length).toBeGreaterThan(5);
  expect(runs[0].id).toBe('e0');
});
