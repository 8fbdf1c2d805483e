/*
 * Sets up a canvas with the real runner and recovery on top of a scripted backend, so that tests
 * can follow a generation step by step. Orders are recorded and stay open until the test settles
 * them by their index, while status checks get whatever answer was set last. Runner and recovery
 * share the canvas, the node changes and the results callback, as they would in one window. The
 * clock has to be stopped before a window is opened, because pending work is flushed through the
 * fake timers.
 */
import { afterEach, beforeEach, vi } from 'vitest';
import type {
  GenerationResult,
  GenerationStatusResponse,
} from '../../shared/generation-answers.ts';
import { ALL_MODEL_IDS } from '../../shared/providers.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { EMPTY_DOCUMENT } from '../document/document.ts';
import { createCanvas } from '../document/store.ts';
import { createNodeChanges } from './node-changes.ts';
import type { RunContext } from './node-run.ts';
import { createGenerationRecovery } from './recovery.ts';
import { createGenerationRunner } from './runner.ts';

/** A model that generates all pictures in one request, and one that takes a request for each. */
export const TOGETHER = 'gpt-image-2';
export const APART = 'morlavex-nano-banana-2-lite';
export const START = new Date('2030-01-01T12:00:00Z');

export const PICTURES = ['/1.png', '/2.png', '/3.png', '/4.png'];
/** A card with four pictures, of which it shows the first. */
export const FOUR: Partial<WorkflowNode> = {
  status: 'success',
  calloutCode: '1',
  carouselIndex: 0,
  resultUrl: '/1.png',
  resultUrls: PICTURES,
};

/** Stops the clock for each test, which then moves it. */
export function stopTime() {
  beforeEach(() => {
    // This fakes Date as well, so a run started at once has START as its generationStartTime.
    vi.useFakeTimers({ now: START });
    // Failed runs log an error and each step logs a debug line. Warnings still come through.
    for (const level of ['error', 'debug'] as const) {
      vi.spyOn(console, level).mockImplementation(() => {});
    }
  });
  afterEach(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
  });
}

/** Opens a saved project with a backend that answers when the test tells it to. */
export function openWindow(
  fields: Partial<WorkflowNode> = {},
  others: readonly WorkflowNode[] = [],
  activeModelIds: readonly string[] = ALL_MODEL_IDS,
) {
  // A test that names a type has to bring its own model, even for "Image". The given fields come
  // last, so they can replace the prompt too.
  const node = makeNode('a', fields.type ?? 'Image', {
    prompt: 'a fox',
    ...(!fields.type && { imageModel: TOGETHER }),
    ...fields,
  });
  const document = { ...EMPTY_DOCUMENT, nodes: [...others, node] };
  const canvas = createCanvas(document);
  canvas.open(document, { workflowId: 'project', revision: 1 });

  const requests: Record<string, unknown>[] = [];
  // Pictures and videos share this list. Its order is that of `requests`, so answer(1, …) settles
  // requests[1].
  const waiting: ((outcome: GenerationResult | Error) => void)[] = [];
  const ask = (request: Record<string, unknown>) => {
    requests.push(request);
    return new Promise<GenerationResult>((answer, refuse) => {
      waiting.push((outcome) => (outcome instanceof Error ? refuse(outcome) : answer(outcome)));
    });
  };
  let status: GenerationStatusResponse | Error = { status: 'none' };
  const asked: (string | undefined)[] = [];
  const sent = new Set<string>();
  const onResults = vi.fn();
  const cancelGeneration = vi.fn(
    async (_order: object): Promise<{ kept?: GenerationStatusResponse }> => ({}),
  );
  const updateNode = createNodeChanges(canvas);
  const runner = createGenerationRunner({
    canvas,
    updateNode,
    onResults,
    freezeFrame: async ({ videoUrl, timeSeconds }) => ({
      resultUrl: `${videoUrl}-${timeSeconds}.png`,
      sourceTimeSeconds: timeSeconds,
    }),
    activeModelIds: () => new Set(activeModelIds),
    resolveWorkflowId: async () => canvas.getState().workflowId,
    generateImage: ask,
    generateVideo: ask,
    cancelGeneration,
    measureSource: async () => MEASURES,
    extractLastVideoFrame: async ({ resultUrl }) => `${resultUrl}-last.png`,
    // The range becomes part of the address, so a test can read it from the result: '/a.mp4' from
    // 2 to 5 gives '/a.mp4-2-5'.
    trimVideo: async ({ videoUrl, startTime, endTime }) => ({
      url: `${videoUrl}-${startTime}-${endTime}`,
    }),
    trimAudio: async ({ audioUrl, startTime, endTime }) => ({
      url: `${audioUrl}-${startTime}-${endTime}`,
    }),
  });
  const recovery = createGenerationRecovery({
    canvas,
    updateNode,
    isGenerationActive: runner.isGenerationActive,
    getStatus: async (_nodeId, _workflowId, jobId) => {
      asked.push(jobId);
      // Throwing here stands for a backend that can't be reached, unlike an answer that reports a
      // failure.
      if (status instanceof Error) throw status;
      return status;
    },
    onStatusChange() {},
    keepLiveStatuses() {},
    onResults,
    noteSent: (jobId) => sent.add(jobId),
    wasSent: (jobId) => sent.has(jobId),
  });
  recovery.watch();
  // Lets promises that are ready run on, together with timers that are due, without moving the
  // clock.
  const settle = () => vi.advanceTimersByTimeAsync(0);
  return {
    canvas,
    document,
    runner,
    recovery,
    requests,
    asked,
    sent,
    cancelGeneration,
    onResults,
    node: () => canvas.getNode('a'),
    async press(context?: RunContext) {
      // The run ends only after its order is answered, so awaiting it here would block the test.
      void runner.handleGenerate('a', context);
      await settle();
    },
    async answer(index: number, outcome: GenerationResult | Error) {
      // An index without an order is ignored, and a second outcome for the same order has no
      // effect.
      waiting[index]?.(outcome);
      await settle();
    },
    backendSays(next: GenerationStatusResponse | Error) {
      status = next;
    },
    /** Deletes the node, and cancels its generation as the queue does. */
    remove() {
      // The id has to be read first, as the node is gone after the edit.
      const jobId = canvas.getNode('a')?.generationJobId ?? '';
      canvas.edit({ kind: 'remove', ids: ['a'] });
      runner.abandon('a', jobId);
    },
  };
}

/** The addresses without the time that is added against caching. */
export const keys = (urls: readonly (string | undefined)[] = []) =>
  urls.map((url) => url?.replace(/\?t=\d+$/, ''));

/** The time this long after the test began. */
export const after = (seconds: number) => new Date(START.getTime() + seconds * 1000).toISOString();

/** Valid settings for a video node. */
export const VIDEO = {
  videoModel: 'morlavex-gemini-omni-1.1',
  resolution: '720p',
  videoDuration: 4,
  aspectRatio: '9:16',
};

/** The length and size of every clip in these tests. */
export const MEASURES = { seconds: 12, width: 720, height: 1280 };

export const SOUND = makeNode('sound', 'Audio', {
  status: 'success',
  resultUrl: '/library/audios/a.wav',
});
