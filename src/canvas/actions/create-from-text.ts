/*
 * Makes a picture or clip node out of a text node: builds it connected on the right, gives it the
 * text's prompt, and lets placeNewNode settle where it goes. Nothing happens when the text is
 * gone.
 */
import type { NodePatch } from '../../../shared/workflow-node.ts';
import { createConnectedNode } from '../../document/node-factory.ts';
import { canvas } from '../../document/store.ts';
import { revealNodes } from '../view/focus.ts';
import { placeNewNode } from '../view/put-on-canvas.ts';

const DISTANCE = 440;

/**
 * Adds a node that generates from a text, beside it. The text stays selected, since people go on
 * writing.
 */
export function createFromText(
  textId: string,
  type: 'Image' | 'Video',
  linkOf: (newId: string) => NodePatch = () => ({}),
) {
  const source = canvas.getNode(textId);
  if (!source) return;
  const { viewport } = canvas.getState();
  const { node } = createConnectedNode(type, source, { side: 'right' }, viewport);
  // A text at x 100 proposes x 540 at the same height.
  const place = { x: source.x + DISTANCE, y: source.y };
  const grown = placeNewNode({ ...node, ...place, prompt: source.prompt }, source);
  // The link is made from the new node's id, so both changes go into one edit.
  canvas.edit([
    { kind: 'patch', id: source.id, patch: { textMode: 'editing', ...linkOf(node.id) } },
    { kind: 'add', nodes: [grown] },
  ]);
  canvas.select([source.id]);
  revealNodes([grown], [source]);
}
