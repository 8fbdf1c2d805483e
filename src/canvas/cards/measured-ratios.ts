import { onFrame } from '../gestures/on-frame.ts';
import { parseAspectRatio } from '../model/aspect-ratio.ts';
import { canvas } from '../store.ts';

const measured = new Map<string, string>();

/** All pictures that have loaded since the last frame change the canvas once. */
const keep = onFrame(() => {
  const ratios = [...measured];
  measured.clear();
  canvas.amend(
    ratios.map(([id, resultAspectRatio]) => ({ kind: 'patch', id, patch: { resultAspectRatio } })),
  );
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
  measured.set(id, `${naturalWidth}/${naturalHeight}`);
  keep.ask();
}
