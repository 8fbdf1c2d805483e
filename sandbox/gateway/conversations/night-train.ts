/*
 * Scripts a run that makes six video nodes in one call and then works through them one at a time.
 * Each shot gets an order step and a step that reviews its newest job, and afterwards shots 2 and
 * 4, counted from 0, are reworded, ordered and reviewed again. The steps share only the
 * `clientRef` names from `clip`, which `lookAt` turns into node ids through the scene.
 */
import type { Situation } from './scene.ts';
import type { Conversation, Reply } from './script.ts';

/** The prompts. The sandbox refuses those with "forbidden", so two shots have to be corrected. */
const SHOTS = [
  'The night train waits under a station clock',
  'A child breathes on the window and draws a star',
  'The train passes a forbidden signal in the fog',
  'Tea trembles in a glass on the folding table',
  'The conductor opens a forbidden door',
  'Dawn over the sea, seen from the last carriage',
];
const shots = SHOTS.map((_, shot) => shot);
const clip = (shot: number) => `shot-${shot + 1}`;

const createNodes = {
  nodes: SHOTS.map((prompt, shot) => ({
    clientRef: clip(shot),
    type: 'Video',
    title: `Shot ${shot + 1}`,
    prompt,
    position: { x: shot * 480, y: 0 },
    settings: { videoModel: 'morlavex-veo-3.1-lite', aspectRatio: '16:9', videoDuration: 4 },
  })),
};

/**
 * Queues one clip alone, so the order of the steps decides the order of generation.
 */
const order = (shot: number): Reply => ({
  toolCalls: [
    {
      name: 'queueNodes',
      input: { targets: [{ clientRef: clip(shot) }], mode: 'targets_only', autoStart: true },
    },
  ],
});

/**
 * Shot 2 becomes "The train passes a dark signal in the fog"; a prompt without "forbidden" would
 * stay as it is.
 */
const mend = (shot: number): Reply => ({
  toolCalls: [
    {
      name: 'updateNodes',
      input: {
        updates: [
          {
            nodeType: 'Video',
            target: { clientRef: clip(shot) },
            patch: { prompt: SHOTS[shot]!.replace('forbidden', 'dark') },
          },
        ],
      },
    },
  ],
});

const lookAt =
  (shot: number) =>
  ({ node, jobs }: Situation): Reply => {
    const nodeId = node(clip(shot));
    // With several jobs for one node the last one counts. Without a job the review is still
    // requested, with `resultUrl` undefined.
    const job = jobs.findLast((one) => one.nodeId === nodeId);
    const input = { nodeId, resultUrl: job?.resultUrls?.[0], prompt: SHOTS[shot]! };
    return { toolCalls: [{ name: 'reviewGeneratedTake', input }] };
  };

/** Makes a film carefully: each shot is generated and reviewed before the next one. */
export const nightTrain: Conversation = {
  asks: 'a film of a night train, six shots',
  steps: [
    { toolCalls: [{ name: 'createNodes', input: createNodes }] },
    ...shots.flatMap((shot) => [order(shot), lookAt(shot)]),
    ...[2, 4].flatMap((shot) => [mend(shot), order(shot), lookAt(shot)]),
    { text: 'Your film is on the canvas: **six shots**, two of which I had to word differently.' },
  ],
};
