import { memo } from 'react';
import { useNodeField } from '../../document/store.ts';
import { NodeControls } from '../controls/NodeControls.tsx';
import type { DrawnNode } from '../view/visible-nodes.ts';
import { useCardChrome } from './card-chrome.ts';
import { LightweightNodeCard } from './LightweightNodeCard.tsx';
import { NodeCard } from './NodeCard.tsx';
import { NodeConnectors } from './NodeConnectors.tsx';
import { useNodeFrame } from './node-frame.ts';

/** The frame that positions a node. Moving the node renders only the frame, not its content. */
export const CanvasNode = memo(function CanvasNode({ id, form }: DrawnNode) {
  const frame = useNodeFrame({ id, form });
  return (
    frame && (
      <div {...frame}>
        {form === 'full' && <Whole id={id} />}
        {form === 'light' && <LightweightNodeCard id={id} />}
      </div>
    )
  );
});

/**
 * Its only prop is the id, so a new frame leaves it alone. Its own hooks still render it when the
 * chrome or the type changes.
 */
const Whole = memo(function Whole({ id }: { id: string }) {
  const chrome = useCardChrome(id);
  const isLink = useNodeField(id, 'type') === 'Link';
  return (
    <>
      <NodeCard id={id} />
      {chrome === 'panel' && <NodeControls id={id} />}
      {!isLink && <NodeConnectors id={id} persistent={chrome !== 'none'} />}
    </>
  );
});
