import { parseAspectRatioLabel } from '../../../shared/models/aspect-ratio.ts';
import type { CanvasChange } from '../../document/document.ts';
import { canvas } from '../../document/store.ts';
import { onFrame } from '../surface/on-frame.ts';

const measured = new Map<string, CanvasChange>();

/** Writes the ratios of all pictures that have loaded since the last frame in one change. */
const keep = onFrame(() => {
  const changes = [...measured.values()];
  measured.clear();
  canvas.changeWithoutUndo(changes);
});

type Measured = Pick<HTMLImageElement, 'naturalWidth' | 'naturalHeight'>;

/**
 * Stores the aspect ratio of a loaded picture, for older projects without one. A preview has the same
 * ratio as its file.
 */
export function storeMeasuredRatio(id: string, { naturalWidth, naturalHeight }: Measured) {
  const node = canvas.getNode(id);
  if (node?.status !== 'success' || !node.resultUrl || !naturalWidth || !naturalHeight) return;
  const known = parseAspectRatioLabel(node.resultAspectRatio);
  // The clips of a node may have different ratios; the node stores that of the shown clip.
  const isRight = known && Math.abs(known / (naturalWidth / naturalHeight) - 1) < 0.01;
  if (isRight || (known && node.type !== 'Video')) return;
  const patch = { resultAspectRatio: `${naturalWidth}/${naturalHeight}` };
  measured.set(id, { kind: 'patch', id, patch, where: { resultUrl: node.resultUrl } });
  keep.ask();
}
