import { resolveMediaUrl } from '../backend/media-url.ts';
import { nearestAspectLabel } from '../canvas/model/aspect-ratio.ts';
import { clampIndex } from '../canvas/model/clamp.ts';
import type { Canvas } from '../canvas/store.ts';
import { resultUrlsOf } from './image-results.ts';
import { measureVideo } from './video-frames.ts';

type Measure = (url: string) => Promise<string | undefined>;

/** Replaces the shape that was asked for by the one that the pictures have. */
export const createResultMeasurement =
  (canvas: Canvas, measure: Measure = measurePicture) =>
  async (nodeId: string) => {
    const resultsNow = () => {
      const node = canvas.getNode(nodeId);
      return node ? resultUrlsOf(node) : [];
    };
    const urls = resultsNow();
    const measured = await Promise.all(urls.map(measure));
    const node = canvas.getNode(nodeId);
    if (!node || resultsNow().join('|') !== urls.join('|')) return;
    const ratios = measured.map(
      (ratio, index) => ratio ?? node.resultAspectRatios?.[index] ?? '16/9',
    );
    canvas.amend({
      kind: 'patch',
      id: nodeId,
      patch: {
        resultAspectRatios: ratios,
        resultAspectRatio: ratios[clampIndex(node.carouselIndex, ratios.length)],
      },
    });
  };

/** A clip says what it is, whatever was asked for. */
export const createVideoMeasurement =
  (canvas: Canvas, measure: Measure = measureVideo) =>
  async (nodeId: string) => {
    const url = canvas.getNode(nodeId)?.resultUrl;
    const resultAspectRatio = url && (await measure(url));
    if (!resultAspectRatio || canvas.getNode(nodeId)?.resultUrl !== url) return;
    const patch = { resultAspectRatio, aspectRatio: nearestAspectLabel(resultAspectRatio) };
    canvas.amend({ kind: 'patch', id: nodeId, patch });
  };

/** The picture's own ratio; nothing when it doesn't load. */
export const measurePicture: Measure = (url) =>
  new Promise((resolve) => {
    const picture = new Image();
    picture.onload = () => resolve(`${picture.naturalWidth}/${picture.naturalHeight}`);
    picture.onerror = () => resolve(undefined);
    picture.src = resolveMediaUrl(url);
  });
