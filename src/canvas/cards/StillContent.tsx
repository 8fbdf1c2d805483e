import { AudioLines, type LucideIcon, TextInitial } from 'lucide-react';
import type { ReactNode } from 'react';
import { isAudioNodeType, type NodeType } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../model/node-index.ts';
import { getNodeStillUrl } from '../model/node-media.ts';
import { type CanvasState, useNodeField, useScene } from '../store.ts';
import { CardBody } from './CardBody.tsx';
import { GenerationFailure } from './GenerationFailure.tsx';
import { NodePicture } from './NodePicture.tsx';
import styles from './picture.module.css';

const stillOf = ({ nodes }: Pick<CanvasState, 'nodes'>, id: string) => {
  const node = indexNodes(nodes).get(id);
  if (!node || isAudioNodeType(node.type)) return undefined;
  return getNodeStillUrl(node);
};

/** For types that have nothing of their own to show: their picture, and what went wrong. */
export function PlainContent({ id }: { id: string }) {
  const hasFailed = useNodeField(id, 'status') === 'error';
  const hasPicture = useScene((scene) => Boolean(stillOf(scene, id)));
  return (
    <StillContent id={id}>
      {hasFailed && <GenerationFailure id={id} isOverPicture={hasPicture} />}
    </StillContent>
  );
}

/** What has no picture is known by its sign. */
const signs: Partial<Record<NodeType, LucideIcon>> = { Audio: AudioLines, Text: TextInitial };

/** The one picture that stands for a node. */
export function StillContent({ id, children }: { id: string; children?: ReactNode }) {
  const url = useScene((state) => stillOf(state, id));
  const type = useNodeField(id, 'type');
  const Sign = type && signs[type];
  return (
    <CardBody id={id}>
      {url && <NodePicture id={id} url={url} />}
      {Sign && <Sign className={styles.sign} strokeWidth={1} />}
      {children}
    </CardBody>
  );
}
