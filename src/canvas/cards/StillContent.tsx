/*
 * Shows a node as a still: its picture, a link's preview image or, failing both, the icon of its
 * type. The plain variant wraps this and adds the failure notice, which is told whether a picture
 * lies beneath it. Other content can be laid on top as children.
 */
import {
  AudioLines,
  Image,
  Link,
  type LucideIcon,
  Scissors,
  TextInitial,
  Video,
} from 'lucide-react';
import type { ReactNode } from 'react';
import type { NodeType } from '../../../shared/workflow-node.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { useNodeField } from '../../document/store.ts';
import { useShownPicture } from '../../document/use-shown-picture.ts';
import { CardBody } from './CardBody.tsx';
import { GenerationFailure } from './GenerationFailure.tsx';
import { NodePicture } from './NodePicture.tsx';
import styles from './picture.module.css';

/** The content of node types without a component of their own: their picture and their error. */
export function PlainContent({ id }: { id: string }) {
  const hasFailed = useNodeField(id, 'status') === 'error';
  // Asks for a shown picture only; a first frame or a link preview doesn't count here.
  const hasPicture = useShownPicture(id) !== undefined;
  return (
    <StillContent id={id}>
      {hasFailed && <GenerationFailure id={id} isOverPicture={hasPicture} />}
    </StillContent>
  );
}

/** The icon of each node type that may have no picture. */
const signs: Partial<Record<NodeType, LucideIcon>> = {
  Audio: AudioLines,
  'Audio Trim': AudioLines,
  'Video Trim': Scissors,
  Text: TextInitial,
  Image,
  Video,
  Link,
};

/** A node's one picture, or its icon. */
export function StillContent({ id, children }: { id: string; children?: ReactNode }) {
  const firstFrame = useNodeField(id, 'firstFrame');
  const shown = useShownPicture(id)?.url;
  // The first frame goes before the shown picture, which is used only when the node has no first
  // frame.
  const url = firstFrame ?? shown;
  const type = useNodeField(id, 'type');
  // A node without a link preview passes undefined here; the result is drawn only for the type
  // "Link".
  const preview = resolveMediaUrl(useNodeField(id, 'linkPreview')?.imageUrl);
  // Undefined while the type is unknown or when the type has no icon in the table; the card then
  // stays without a sign.
  const Sign = type && signs[type];
  return (
    <CardBody id={id}>
      {url && <NodePicture id={id} url={url} />}
      {preview && type === 'Link' && (
        <img className={styles.picture} data-loaded src={preview} alt="" draggable={false} />
      )}
      {!url && !preview && Sign && <Sign className={styles.sign} strokeWidth={1} />}
      {children}
    </CardBody>
  );
}
