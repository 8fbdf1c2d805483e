import { resolveMediaUrl } from '../backend/media-url.ts';
import { clampIndex } from '../canvas/model/clamp.ts';
import type { Canvas } from '../canvas/store.ts';
import { resultUrlsOf } from './image-results.ts';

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

const measurePicture: Measure = (url) =>
  new Promise((resolve) => {
    const picture = new Image();
    picture.onload = () => resolve(`${picture.naturalWidth}/${picture.naturalHeight}`);
    picture.onerror = () => resolve(undefined);
    picture.src = resolveMediaUrl(url);
  });
