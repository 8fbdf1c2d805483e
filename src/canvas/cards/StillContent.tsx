import { isVideoNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../model/node-index.ts';
import { getNodeDisplayUrl } from '../model/node-media.ts';
import { type CanvasState, useScene } from '../store.ts';
import { CardBody } from './CardBody.tsx';
import { NodePicture } from './NodePicture.tsx';

export const stillOf = ({ nodes }: Pick<CanvasState, 'nodes'>, id: string) => {
  const node = indexNodes(nodes).get(id);
  if (!node) return undefined;
  return isVideoNode(node) ? node.lastFrame || node.selectedVideoFrameUrl : getNodeDisplayUrl(node);
};

/** The one picture that stands for a node. */
export function StillContent({ id }: { id: string }) {
  const url = useScene((state) => stillOf(state, id));
  return <CardBody id={id}>{url && <NodePicture id={id} url={url} />}</CardBody>;
}
