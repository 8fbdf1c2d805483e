/*
 * Scripts a film of four shots, in which each clip is connected to a frame of its own. After an
 * optional look at existing pictures, one step creates and connects all nodes and the next queues
 * the clips. Later steps read the outcome from the scene: they review what succeeded, repair what
 * failed and word the closing text. The refused clip is the reason for the repair step, and
 * `unlessRefused` guards everything after the first step.
 */
import type { Situation } from './scene.ts';
import type { Conversation, Reply, Step } from './script.ts';

/**
 * The third prompt contains "forbidden", which the sandbox refuses, so that this shot has to be
 * corrected.
 */
const SHOTS = [
  { title: 'Folding the boat', prompt: 'Small hands fold a paper boat at a rainy window' },
  { title: 'Into the gutter', prompt: 'The paper boat is set on a stream along the kerb' },
  {
    title: 'Past the drain',
    prompt: 'The paper boat spins past a forbidden storm drain',
    mended: 'The paper boat spins past a dark storm drain and stays afloat',
  },
  { title: 'Light after rain', prompt: 'The paper boat rests in a puddle that mirrors the sky' },
];
/**
 * Frames and clips need separate names, since both kinds are created in one call and
 * `connectNodes` joins them by name. Shot 0 has `frame-1` and `clip-1`.
 */
const frame = (shot: number) => `frame-${shot + 1}`;
const clip = (shot: number) => `clip-${shot + 1}`;
const shots = SHOTS.map((_, shot) => shot);

/**
 * The frame's prompt loses "forbidden" while the clip's keeps it, so in shot 2 only the clip is
 * refused for that word. That shot's frame stands at x 960, y 0 and its clip below it at y 480.
 */
const createNodes = {
  nodes: SHOTS.flatMap(({ title, prompt }, shot) => [
    {
      clientRef: frame(shot),
      type: 'Image',
      title: `${title}, frame`,
      prompt: `${prompt.replace('forbidden', 'dark')}, film still, soft grey light`,
      position: { x: shot * 480, y: 0 },
      settings: { imageModel: 'morlavex-nano-banana-2', aspectRatio: '16:9' },
    },
    {
      clientRef: clip(shot),
      type: 'Video',
      title,
      prompt: `${prompt}, slow camera, sound of rain`,
      position: { x: shot * 480, y: 480 },
      settings: { videoModel: 'morlavex-veo-3.1-lite', aspectRatio: '16:9', videoDuration: 4 },
    },
  ]),
};

const connectNodes = {
  connections: shots.map((shot) => ({
    source: { clientRef: frame(shot) },
    target: { clientRef: clip(shot) },
    inputRole: 'image',
  })),
};

/**
 * Takes targets by `clientRef` or by `nodeId`: the first order uses names, the repair uses ids
 * from the jobs.
 */
const queue = (targets: object[]) => ({
  name: 'queueNodes',
  input: { targets, mode: 'dependency_graph', autoStart: true },
});

/**
 * Pairs each clip whose newest job has this status with that job, in the order of the film. Clips
 * without a job are left out, so an empty list can also mean that nothing has been reported yet.
 * Frames are never included.
 */
const clipsThat = ({ jobs, node }: Situation, status: 'succeeded' | 'failed') =>
  shots.flatMap((shot) => {
    const job = jobs.findLast(({ nodeId }) => nodeId === node(clip(shot)));
    return job?.status === status ? [{ shot, job }] : [];
  });

/** Reads the first clip's frame and the next one to compare them. */
const lookAtResults = ({ node }: Situation): Reply => ({
  reasoning: 'Everything has settled. Do the frames belong to one film?',
  toolCalls: shots.slice(0, 2).map((shot) => ({
    name: 'read_image',
    input: { nodeId: node(frame(shot)), prompt: 'Is the boat the same in every frame?' },
  })),
});

const review = (scene: Situation): Reply | undefined => {
  const toolCalls = clipsThat(scene, 'succeeded').map(({ shot, job }) => ({
    name: 'reviewGeneratedTake',
    input: { nodeId: job.nodeId, resultUrl: job.resultUrls?.[0], prompt: SHOTS[shot]!.prompt },
  }));
  // Returning nothing skips the step, whereas an empty list of calls would use up an answer.
  return toolCalls.length ? { toolCalls } : undefined;
};

/**
 * Rewords the failed clips and queues exactly those again, so finished clips aren't generated
 * twice. When none failed, the step is skipped.
 */
const repair = (scene: Situation): Reply | undefined => {
  const failed = clipsThat(scene, 'failed');
  if (!failed.length) return undefined;
  // A failed shot without a `mended` text gets its plain prompt and is queued again too.
  const updates = failed.map(({ shot, job }) => ({
    nodeType: 'Video',
    target: { nodeId: job.nodeId },
    patch: { prompt: SHOTS[shot]!.mended ?? SHOTS[shot]!.prompt },
  }));
  // The update has to come before the queue call, or the clip would be ordered with the refused
  // words.
  return {
    reasoning: 'One shot was refused for its words. I say it differently and run only that one.',
    toolCalls: [
      { name: 'updateNodes', input: { updates } },
      queue(updates.map(({ target }) => target)),
    ],
  };
};

/**
 * Looks at the jobs afresh after the repair, so a clip that succeeded the second time is no longer
 * missing. Two failures are joined as "Folding the boat and Past the drain".
 */
const answer = (scene: Situation): Reply => {
  const missing = clipsThat(scene, 'failed').map(({ shot }) => SHOTS[shot]!.title);
  return {
    text: missing.length
      ? `Your film is on the canvas, but ${missing.join(' and ')} could not be made.`
      : 'Your film is on the canvas: **four shots of four seconds**, from the folding of the boat to the light after the rain. One shot had to be worded differently before it could be made.',
  };
};

/** Ends the conversation when the last call was refused, since the next steps would fail too. */
const unlessRefused =
  (step: Step): Step =>
  (scene) => {
    // The refusal is tested before the wrapped step runs, so a step never builds calls on top of a
    // failed one.
    if (scene.refusal) return { text: `I stopped, because the canvas refused: ${scene.refusal}` };
    return typeof step === 'function' ? step(scene) : step;
  };

export const paperBoat: Conversation = {
  asks: 'a short film of a paper boat in the rain, four shots',
  steps: [
    ({ pictures }) =>
      pictures.length
        ? {
            reasoning: 'There are pictures already. They may show the boat.',
            toolCalls: [{ name: 'readImageNodes', input: { nodeIds: pictures.slice(0, 4) } }],
          }
        : undefined,
    ...[
      {
        reasoning: 'Four shots, each with a frame that its clip begins with. The boat leads.',
        toolCalls: [
          { name: 'createNodes', input: createNodes },
          { name: 'connectNodes', input: connectNodes },
        ],
      },
      { toolCalls: [queue(shots.map((shot) => ({ clientRef: clip(shot) })))] },
      lookAtResults,
      review,
      repair,
      answer,
    ].map(unlessRefused),
  ],
};
