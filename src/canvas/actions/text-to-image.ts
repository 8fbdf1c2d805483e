import { createConnectedNode } from '../model/node-factory.ts';
import { canvas } from '../store.ts';
import type { CanvasAction } from './action.ts';

const DISTANCE = 440;

/** The text stays selected: it is what one goes on with. */
export const textToImage: CanvasAction = {
  id: 'text-to-image',
  label: 'Text to Image',
  run({ nodeIds }) {
    const source = canvas.getNode(nodeIds[0] ?? '');
    if (!source) return;
    const { viewport } = canvas.getState();
    const { node } = createConnectedNode('Image', source, { side: 'right' }, viewport);
    const image = { ...node, x: source.x + DISTANCE, y: source.y, prompt: source.prompt };
    canvas.edit([
      { kind: 'patch', id: source.id, patch: { textMode: 'editing' } },
      { kind: 'add', nodes: [image] },
    ]);
    canvas.select([source.id]);
  },
};
