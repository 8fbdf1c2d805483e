/*
 * Turns an image node into one or more image requests and writes the outcome back through
 * `run.change`, which does nothing once the run is no longer current. Inputs, count and request
 * are fixed from the node as it was when the run began. Then the old variations are cleared, and
 * either `generateVariations` or `makeTogether` sends the requests. Both return their final change
 * instead of applying it, so it lands in one place.
 */
import { Failure } from '../../shared/failure.ts';
import { withoutUndefined } from '../../shared/fields.ts';
import { getImageGenerationAttemptCount } from '../../shared/providers.ts';
import { type NodeUpdate, patchOf } from '../document/document.ts';
import { resultUrlsOf } from '../document/results/image-results.ts';
import { freshMediaUrl } from '../document/results/media-key.ts';
import { withoutVariations } from '../document/results/shown-picture.ts';
import { pendingPatch } from './answers.ts';
import { generateVariations, type RequestImageGeneration } from './generate-variations.ts';
import { getImageInputs } from './image-inputs.ts';
import { addPictures, describeMissingPictures } from './image-outcome.ts';
import { buildImageRequest, countVariations } from './image-request.ts';
import { type Maker, type NodeRun, noteInputs } from './node-run.ts';

/** Generates the pictures of a node, in one request or in one request each. */
export const generateImages: Maker = async (run, workflowId, { generateImage }) => {
  const { node, nodes, prompt } = run;
  const generationInputs = getImageInputs(node, nodes);
  const images = generationInputs.flatMap(({ sourceUrl }) => sourceUrl ?? []);
  const count = countVariations(node, nodes);
  const request = { ...buildImageRequest(node, nodes, { prompt, images }), workflowId };

  const requestImageGeneration: RequestImageGeneration = async (extra) => {
    // Must come before the request: `abandon` ends a deleted node's run only while this flag is
    // set, and an order that was sent should still deliver its result.
    run.change({ generationCancelable: false });
    const answer = await generateImage(withoutUndefined({ ...request, ...extra }));
    // A pending answer has no picture yet and is passed on. Any other answer without one counts as
    // a failure.
    if (answer.status === 'pending' || answer.resultUrl) return answer;
    throw new Failure('No image data returned from server');
  };

  run.change((latest) => ({
    ...withoutVariations(latest),
    ...(node.type === 'Image' && noteInputs(run, generationInputs)),
  }));
  // With a count of 4, an attempt count of 1 means one request for four pictures.
  const isOneEach = getImageGenerationAttemptCount(request.imageModel, count) > 1;
  const made = isOneEach
    ? await generateVariations(run, count, requestImageGeneration)
    : await makeTogether(run, count, requestImageGeneration);
  // The cleared message comes first, so that an `errorMessage` in the outcome, such as the one
  // when all variations failed, replaces it.
  run.change((latest) => ({ errorMessage: undefined, ...patchOf(made, latest) }));
};

async function makeTogether(
  run: NodeRun,
  variations: 1 | 2 | 4,
  requestImages: RequestImageGeneration,
): Promise<NodeUpdate> {
  const { runId, jobId } = run;
  const answer = await requestImages({ variations, runId, jobId });
  if (answer.status === 'pending') return pendingPatch([answer]);
  const urls = resultUrlsOf(answer).map(freshMediaUrl);
  return (latest) => ({
    status: 'success',
    ...addPictures(run, latest, urls, [answer]),
    ...(answer.missingResults && describeMissingPictures(answer.missingResults)),
  });
}
