/*
 * Loads a node's results to read their real proportions, then patches the node without an undo
 * step. Both creators take a canvas and return a function to call with a node id. Measuring takes
 * time, so each patch is tied to the measured URLs and not to the node as it was before.
 */
import { clampIndex } from '../../shared/clamp.ts';
import { nearestAspectLabel } from '../../shared/models/aspect-ratio.ts';
import { adoptShape } from '../../shared/models/node-choice.ts';
import { resolveMediaUrl } from '../backend/media-url.ts';
import { resultUrlsOf } from '../document/results/image-results.ts';
import { shownResultIndex } from '../document/results/shown-picture.ts';
import type { Canvas } from '../document/store.ts';
import { measureVideo } from './video-frames.ts';

type Measure = (url: string) => Promise<string | undefined>;

/** Stores the actual aspect ratios of a node's pictures, which can differ from the requested one. */
export const createResultMeasurement =
  (canvas: Canvas, measure: Measure = measurePicture) =>
  async (nodeId: string) => {
    const measured = new Map<string, string | undefined>();
    const measureOne = async (url: string) => measured.set(url, await measure(url));
    const before = canvas.getNode(nodeId);
    await Promise.all(before ? resultUrlsOf(before).map(measureOne) : []);
    canvas.changeWithoutUndo({
      kind: 'patch',
      id: nodeId,
      // Reads the URLs again, because results can have come or gone while the pictures loaded. A
      // URL that wasn't measured keeps the stored ratio at its index, or else gets 16/9.
      patch(node) {
        const urls = resultUrlsOf(node);
        // If no picture could be measured, the stored ratios stay untouched.
        if (!urls.some((url) => measured.get(url))) return {};
        const ratios = urls.map(
          (url, index) => measured.get(url) ?? node.resultAspectRatios?.[index] ?? '16/9',
        );
        return {
          resultAspectRatios: ratios,
          resultAspectRatio: ratios[clampIndex(shownResultIndex(node), ratios.length)],
        };
      },
    });
  };

/** Stores the actual aspect ratio of a node's clip, which can differ from the requested one. */
export const createVideoMeasurement =
  (canvas: Canvas, measure: Measure = measureVideo) =>
  async (nodeId: string) => {
    const url = canvas.getNode(nodeId)?.resultUrl;
    const resultAspectRatio = url && (await measure(url));
    if (!resultAspectRatio) return;
    const shape = nearestAspectLabel(resultAspectRatio);
    // The condition on the URL keeps the ratio of this clip from reaching a node that shows
    // another one by now.
    canvas.changeWithoutUndo({
      kind: 'patch',
      id: nodeId,
      patch: (node) => ({
        resultAspectRatio,
        ...(node.lastVideoGenerationSettings?.aspectRatio !== shape &&
          adoptShape(node, resultAspectRatio)),
      }),
      where: { resultUrl: url },
    });
  };

/** The aspect ratio of a picture, such as "1920/1080". Undefined if it can't be loaded. */
export const measurePicture: Measure = (url) =>
  new Promise((resolve) => {
    const picture = new Image();
    picture.onload = () => resolve(`${picture.naturalWidth}/${picture.naturalHeight}`);
    // Resolves instead of rejecting, so one broken picture doesn't make Promise.all drop the
    // ratios of the others.
    picture.onerror = () => resolve(undefined);
    picture.src = resolveMediaUrl(url);
  });
