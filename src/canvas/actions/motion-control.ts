/*
 * Builds a small setup for motion control: a new video node fed by the selected clip and by a
 * blank image node for the character. It is offered only for a video node and while a suitable
 * model is active. The video is placed first because the image's position is derived from it. Both
 * nodes then enter the document in one edit.
 */
import { MOTION_CONTROL_VIDEO_MODEL_IDS } from '../../../shared/models/video-mode.ts';
import { isVideoNode } from '../../../shared/workflow-node.ts';
import { createConnectedNode, createNodeAt } from '../../document/node-factory.ts';
import { getNodeHeight, getNodeWidth, NODE_GAP } from '../../document/places/node-size.ts';
import { placeNearby } from '../../document/places/place-nodes.ts';
import { canvas } from '../../document/store.ts';
import { getActiveModelIds } from '../../models/active-models.ts';
import { startWithModel } from '../../models/start-model.ts';
import { revealNewNodes } from '../view/focus.ts';
import { placeNewNode } from '../view/put-on-canvas.ts';
import type { CanvasAction } from './action.ts';

const BELOW = 56;

/** The first available model that can copy a clip's movement. */
export const findMotionControlModel = () => {
  // The order of the list decides which model is preferred, not the order of the active ones.
  const active = getActiveModelIds();
  return MOTION_CONTROL_VIDEO_MODEL_IDS.find((id) => active.has(id));
};

/** Adds a clip that moves a character as this clip moves, and an image node for the character. */
export const motionControl: CanvasAction = {
  id: 'motion-control',
  label: 'Motion Control',
  isAvailable({ nodeIds }) {
    // Only the first selected node is looked at; further ones are ignored.
    const source = canvas.getNode(nodeIds[0] ?? '');
    return source !== undefined && isVideoNode(source) && findMotionControlModel() !== undefined;
  },
  run({ nodeIds, point }) {
    const source = canvas.getNode(nodeIds[0] ?? '');
    const model = findMotionControlModel();
    if (!source || !model) return;
    const { viewport, nodes } = canvas.getState();
    const place = { side: 'right', dropPoint: point } as const;
    const { node } = createConnectedNode('Video', source, place, viewport, {
      ...startWithModel('Video', model),
      title: 'Motion Control',
      videoMode: 'reference',
    });
    const video = placeNewNode(node, source, { point });
    // The position is provisional. The node has to exist first because its width is needed to find
    // the real place.
    const blank = createNodeAt('Image', { x: 0, y: 0 }, viewport);
    // The image goes to the lower left of the video. With a video at x 1000 and y 200 that is 300
    // high, an image 400 wide and a gap of 40, x is 1000 - 400 - 40 = 560 and y is 200 + 300 + 56
    // = 556.
    const below = {
      ...blank,
      title: 'Character Image',
      x: video.x - getNodeWidth(blank) - NODE_GAP,
      y: video.y + getNodeHeight(video) + BELOW,
    };
    // The new video isn't in the store yet, so it is added to the nodes by hand; otherwise its
    // place would seem free.
    const [character = below] = placeNearby([below], [...nodes, video]);
    // The clip comes first and the character second. This list replaces whatever parents the video
    // was created with.
    const parentIds = [source.id, character.id];
    canvas.edit({ kind: 'add', nodes: [character, { ...video, parentIds }] });
    canvas.select([video.id]);
    revealNewNodes([video], [source, character]);
  },
};
