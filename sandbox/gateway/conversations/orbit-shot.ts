import type { Conversation } from './script.ts';

const ORBIT = 'A gentle 45° orbit around the hummingbird as its wings catch the light.';
const clientRef = 'orbit-shot';

/** The last step of the tutorial: a second clip made from the existing picture. */
export const orbitShot: Conversation = {
  asks: 'create an ‘orbit shot’ for the hummingbird',
  steps: [
    {
      reasoning: 'They want a second shot of the same picture.',
      toolCalls: [
        {
          name: 'createNodes',
          input: {
            nodes: [
              {
                clientRef,
                type: 'Video',
                title: 'Orbit shot',
                prompt: ORBIT,
                position: { x: 0, y: 480 },
                settings: { videoModel: 'morlavex-gemini-omni' },
              },
            ],
          },
        },
      ],
    },
    ({ pictures: [nodeId] }) =>
      nodeId
        ? {
            toolCalls: [
              {
                name: 'connectNodes',
                input: {
                  connections: [{ source: { nodeId }, target: { clientRef }, inputRole: 'image' }],
                },
              },
            ],
          }
        : undefined,
    { text: 'Your **Orbit shot** is on the canvas, connected to the hummingbird.' },
    // The reply when the application asks whether the clip should also be generated.
    { text: 'Press Generate on it when you like.' },
  ],
};
