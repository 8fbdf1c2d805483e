import { isVideoNode } from '../../../shared/workflow-node.ts';
import { parentsOf } from '../model/connections.ts';
import { indexNodes } from '../model/node-index.ts';
import { useScene } from '../store.ts';
import { FreezeFrame } from './FreezeFrame.tsx';
import { GeneratedContent } from './GeneratedContent.tsx';
import { ImageInputs } from './ImageInputs.tsx';
import { ImageResults } from './ImageResults.tsx';

/** A picture that is made, or taken from a clip. */
export function ImageContent({ id }: { id: string }) {
  const clipId = useScene(({ nodes }) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    const clips = node ? parentsOf(node, index).filter(isVideoNode) : [];
    return clips.find(({ resultUrl }) => resultUrl)?.id;
  });
  if (clipId) return <FreezeFrame id={id} sourceId={clipId} />;
  return (
    <GeneratedContent id={id} inputs={<ImageInputs id={id} />} results={<ImageResults id={id} />} />
  );
}
