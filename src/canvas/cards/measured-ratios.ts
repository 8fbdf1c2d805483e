import { onFrame } from '../gestures/on-frame.ts';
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

/** Older projects don't say how wide their pictures are. The preview knows it as well as the file. */
export function keepMeasuredRatio(id: string, { naturalWidth, naturalHeight }: HTMLImageElement) {
  const node = canvas.getNode(id);
  const isUnknown = node?.status === 'success' && node.resultUrl && !node.resultAspectRatio;
  if (!isUnknown || !naturalWidth || !naturalHeight) return;
  measured.set(id, `${naturalWidth}/${naturalHeight}`);
  keep.ask();
}
