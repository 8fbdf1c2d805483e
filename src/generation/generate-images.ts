import { Failure, messageOf } from '../../shared/failure.ts';
import type { GenerationAnswer } from '../../shared/generation-answers.ts';
import { getImageGenerationAttemptCount } from '../../shared/providers.ts';
import type { ImageVariation, NodePatch } from '../../shared/workflow-node.ts';
import { clampIndex } from '../canvas/model/clamp.ts';
import { getImageInputs } from './image-inputs.ts';
import { buildImageRequest, countVariations } from './image-request.ts';
import { addImageResults, hasResult, imageSettingsOf, resultUrlsOf } from './image-results.ts';
import { freshMediaUrl } from './media-url.ts';
import { describeFailure } from './node-failure.ts';
import { waitFor, withoutAbsent } from './requests.ts';
import type { Maker, Run } from './runner.ts';

type Ask = (extra: Record<string, unknown>) => Promise<GenerationAnswer>;

/** Makes the pictures of an image node: all in one request, or each in its own. */
export const generateImages: Maker = async (run, workflowId, { generateImage }) => {
  const { node, nodes, prompt } = run;
  const generationInputs = getImageInputs(node, nodes);
  const images = generationInputs.flatMap(({ sourceUrl }) => sourceUrl ?? []);
  const count = countVariations(node, images.length);
  const request = { ...buildImageRequest(node, nodes, { prompt, images }), workflowId };

  const ask: Ask = async (extra) => {
    run.change({ generationCancelable: false });
    const answer = await generateImage(withoutAbsent({ ...request, ...extra }));
    if (answer.status === 'pending' || answer.resultUrl) return answer;
    throw new Failure('No image data returned from server');
  };

  const isOneEach = getImageGenerationAttemptCount(request.imageModel, count) > 1;
  const patch = isOneEach ? await makeApart(run, count, ask) : await makeTogether(run, count, ask);
  run.change({ errorMessage: undefined, ...patch, ...(patch.resultUrl && { generationInputs }) });
};

async function makeTogether(run: Run, variations: number, ask: Ask): Promise<NodePatch> {
  const { runId, jobId } = run;
  run.change({ imageVariations: undefined });
  const answer = await ask({ variations, runId, jobId });
  if (answer.status === 'pending') return waitFor([answer]);
  return {
    status: 'success',
    ...newResults(run, resultUrlsOf(answer).map(freshMediaUrl)),
    providerGeneration: answer.providerGeneration,
  };
}

const newResults = (run: Run, urls: readonly string[]): NodePatch => ({
  ...addImageResults(run.latest(), urls, imageSettingsOf(run.node)),
  isUploadedAsset: false,
});

async function makeApart(run: Run, count: number, ask: Ask): Promise<NodePatch> {
  const { runId, jobId, token, node } = run;
  // Earlier pictures stay in sight until the new ones are there.
  const showsSlots = !hasResult(node);
  const slots: ImageVariation[] = Array.from({ length: count }, () => ({ status: 'generating' }));
  const made: GenerationAnswer[] = [];
  const pending: GenerationAnswer[] = [];
  const failures: NodePatch[] = [];

  const isStopped = (index: number) => run.stoppedVariations.has(index);
  const shownSlots = () =>
    slots.map(
      (slot, index): ImageVariation =>
        isStopped(index) ? { status: 'failed', cancelled: true } : slot,
    );
  const show = () => {
    if (!showsSlots) return;
    const urls = slots.flatMap(({ url }) => url ?? []);
    run.change({
      imageVariations: shownSlots(),
      carouselIndex: clampIndex(run.latest().carouselIndex, slots.length),
      resultUrl: urls[0],
      resultUrls: urls.length > 1 ? urls : undefined,
    });
  };

  async function makeOne(index: number) {
    if (!run.isCurrent() || isStopped(index)) return;
    try {
      const answer = await ask({
        variations: 1,
        runId: runId ?? jobId ?? token,
        jobId: `${jobId ?? token}:variation:${index + 1}`,
      });
      if (isStopped(index)) return;
      if (answer.status === 'pending') {
        pending.push(answer);
        return;
      }
      slots[index] = { status: 'success', url: freshMediaUrl(answer.resultUrl ?? '') };
      made[index] = answer;
    } catch (error) {
      console.error('[Generation] A variation failed:', messageOf(error));
      slots[index] = { status: 'failed' };
      failures.push(describeFailure(node, error, { instanceId: token, runId, jobId }));
    }
    show();
  }

  show();
  await Promise.all(slots.map((_, index) => makeOne(index)));

  const settled = shownSlots();
  const isPending = settled.some(({ status }) => status === 'generating');
  const urls = settled.flatMap(({ url }) => url ?? []);
  const results: NodePatch = urls.length > 0 ? newResults(run, urls) : {};
  if (urls.length > 0) results.providerGeneration = made.find(Boolean)?.providerGeneration;
  if (isPending) {
    return { ...results, ...waitFor(pending), ...(showsSlots && { imageVariations: settled }) };
  }
  if (urls.length === 0) {
    return {
      status: 'error',
      imageVariations: undefined,
      errorMessage: 'All variation generations failed',
      ...failures[0],
    };
  }
  const keepsSlots = showsSlots && run.stoppedVariations.size > 0;
  return {
    ...results,
    status: 'success',
    imageVariations: keepsSlots ? settled : undefined,
    ...(keepsSlots && { carouselIndex: clampIndex(run.latest().carouselIndex, count) }),
    ...(urls.length < count && describeLosses(failures[0])),
  };
}

/** The pictures are there; why the others are not stands in the details. */
const describeLosses = ({ errorMessage, generationErrorDetails }: NodePatch = {}): NodePatch => ({
  errorMessage: 'Some variations failed',
  generationErrorDetails: errorMessage
    ? { ...generationErrorDetails, providerMessage: errorMessage }
    : undefined,
});
