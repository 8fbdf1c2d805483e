import type { CanvasChange } from '../../document/document.ts';
import { canvas } from '../../document/store.ts';
import { parseAspectRatio } from '../../models/aspect-ratio.ts';
import { onFrame } from '../gestures/on-frame.ts';

const measured = new Map<string, CanvasChange>();

/** All pictures that have loaded since the last frame change the canvas once. */
const keep = onFrame(() => {
  const changes = [...measured.values()];
  measured.clear();
  canvas.amend(changes);
});

type Measured = Pick<HTMLImageElement, 'naturalWidth' | 'naturalHeight'>;

/** Older projects don't say how wide their pictures are. The preview knows it as well as the file. */
export function keepMeasuredRatio(id: string, { naturalWidth, naturalHeight }: Measured) {
  const node = canvas.getNode(id);
  if (node?.status !== 'success' || !node.resultUrl || !naturalWidth || !naturalHeight) return;
  const known = parseAspectRatio(node.resultAspectRatio);
  // The clips of a node may differ, and it keeps the ratio of the one that it shows.
  const isRight = known && Math.abs(known / (naturalWidth / naturalHeight) - 1) < 0.01;
  if (isRight || (known && node.type !== 'Video')) return;
  const patch = { resultAspectRatio: `${naturalWidth}/${naturalHeight}` };
  measured.set(id, { kind: 'patch', id, patch, where: { resultUrl: node.resultUrl } });
  keep.ask();
}
