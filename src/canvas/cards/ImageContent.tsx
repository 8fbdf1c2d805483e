/*
 * Picks the body of an image node's card. If the node index yields a source clip for the node, the
 * card shows a freeze frame tied to that clip; otherwise it shows generated content with separate
 * views for inputs and results.
 */
import { indexNodes } from '../../document/node-index.ts';
import { getVideoFrameSource } from '../../document/results/video-moment.ts';
import { useNodes } from '../../document/store.ts';
import { FreezeFrame } from './FreezeFrame.tsx';
import { GeneratedContent } from './GeneratedContent.tsx';
import { ImageInputs } from './ImageInputs.tsx';
import { ImageResults } from './ImageResults.tsx';

/** The content of an image node: a generated picture, or a frame of a clip. */
export function ImageContent({ id }: { id: string }) {
  // A node that is gone from the index gives undefined here, just like a node without a source
  // clip, so both fall through to the generated content.
  const clipId = useNodes((nodes) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    return node && getVideoFrameSource(node, index)?.id;
  });
  if (clipId) return <FreezeFrame id={id} sourceId={clipId} />;
  return (
    <GeneratedContent id={id} inputs={<ImageInputs id={id} />} results={<ImageResults id={id} />} />
  );
}
