import type { Situation } from './scene.ts';
import type { Conversation, Reply } from './script.ts';

const FORMATTED = `## A paper boat

It needs **one sheet** and *no glue*:

1. Fold the sheet in half.
2. Fold the corners down.
3. Open the hat, and pull its ends apart.

| paper | floats for |
|---|---|
| newspaper | 4 minutes |
| baking paper | 2 hours |

\`\`\`js
boat.launch({ rain: true });
\`\`\`

> Mind the storm drain.

---

More [about boats](https://example.com/boats), and a picture that must not load: ![boat](https://example.com/boat.png)
`;

/** A text of twenty words, repeated for long answers. */
const SCENE =
  'The **boat** turns once around itself, passes under the bridge and the old storm drain, and sails on into rain.\n\n';

const image = (clientRef: string, x = 0) => ({
  clientRef,
  type: 'Image',
  title: 'Paper boat',
  prompt: 'A paper boat in the rain',
  position: { x, y: 0 },
  settings: { imageModel: 'morlavex-nano-banana-2' },
});
const create = (...nodes: object[]) => ({ name: 'createNodes', input: { nodes } });
const queue = (clientRef: string) => ({
  name: 'queueNodes',
  input: { targets: [{ clientRef }], mode: 'targets_only', autoStart: true },
});

function callsIn({ asked }: Situation, step: number): Reply | undefined {
  const lists = asked.flatMap((text) => /sandbox:calls (.*)/.exec(text)?.[1] ?? []);
  const toolCalls = JSON.parse(lists.at(-1) ?? '[]')[step];
  return toolCalls && { toolCalls };
}

/** Conversations in which nothing goes wrong. */
export const everyday: Record<string, Conversation> = {
  answer: { steps: [{ reasoning: 'They want to fold a boat.', text: FORMATTED }] },

  /** An answer of two thousand paragraphs, sent without pauses. */
  'long-answer': {
    steps: [{ pauseMs: 0, text: 'The boat goes on through the rain.\n\n'.repeat(2000) }],
  },

  /** An answer that takes half a minute. */
  'slow-answer': { steps: [{ pauseMs: 25, text: SCENE.repeat(60) }] },

  /** An answer with twenty thousand words at once, and then more at reading speed. */
  'long-script': {
    steps: [{ pauseMs: (word) => (word < 20_000 ? 0 : 25), text: SCENE.repeat(1020) }],
  },

  'long-thoughts': {
    steps: [{ pauseMs: 0, reasoning: 'Is it a boat? '.repeat(2000), text: 'It is a boat.' }],
  },

  /** Creates two nodes and connects them in one step, and starts no generation. */
  'several-calls': {
    steps: [
      {
        text: 'I place them first.',
        toolCalls: [
          create(image('sketch'), image('painting', 480)),
          {
            name: 'connectNodes',
            input: {
              connections: [{ source: { clientRef: 'sketch' }, target: { clientRef: 'painting' } }],
            },
          },
        ],
      },
      { text: 'Both are there.' },
      { text: 'They are only meant to be placed.' },
    ],
  },

  'one-picture': {
    steps: [
      { toolCalls: [create(image('boat'))] },
      { toolCalls: [queue('boat')] },
      { text: 'Your picture is ready.' },
    ],
  },

  /** Analyses the clip that is attached to the message, and repeats the project's document. */
  attached: {
    steps: [
      ({ clip }) =>
        clip ? { toolCalls: [{ name: 'analyze_video', input: { videoUrl: clip } }] } : undefined,
      ({ document, analysis }) => ({ text: `The document says: ${document}\n\n${analysis}` }),
    ],
  },

  /** Makes a picture from the one that is attached to the message. */
  'from-attachment': {
    steps: [
      ({ attachment }) => {
        const { settings: _, ...picture } = image('picture');
        const source = { nodeId: attachment };
        const connections = [{ source, target: { clientRef: 'picture' } }];
        return {
          toolCalls: [create(picture), { name: 'connectNodes', input: { connections } }],
        };
      },
      { toolCalls: [queue('picture')] },
      { text: 'Your picture is ready.' },
    ],
  },

  /** Repeats the first message of the conversation. */
  recall: { steps: [({ asked }) => ({ text: `You began with: ${asked[0]}` })] },

  /** Deletes the first node of the canvas, if there is one. */
  delete: {
    steps: [
      ({ nodes: [nodeId] }) =>
        nodeId
          ? { toolCalls: [{ name: 'deleteNodes', input: { targets: [{ nodeId }] } }] }
          : undefined,
      { text: 'There is nothing left to delete.' },
    ],
  },

  /**
   * Makes the calls that the message lists, with one inner list for each step:
   * sandbox:calls [[{ "name": "deleteNodes", "input": { "targets": [{ "nodeId": "boat" }] } }]]
   */
  calls: {
    steps: [
      (scene) => callsIn(scene, 0),
      (scene) => callsIn(scene, 1),
      (scene) => callsIn(scene, 2),
      ({ refusal }) => ({ text: refusal ? `The canvas refused: ${refusal}` : 'That is done.' }),
      { text: 'There is no more to it.' },
    ],
  },

  /** Calls a tool in every step and never ends by itself. */
  endless: {
    steps: [{ toolCalls: [{ name: 'loadSkill', input: { skillId: 'skill-index' } }] }],
  },
};
