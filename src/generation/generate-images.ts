import { clampIndex } from '../../shared/clamp.ts';
import type { ImageGenerationRequest } from '../../shared/contracts/generation.ts';
import { Failure, messageOf } from '../../shared/failure.ts';
import { withoutUndefined } from '../../shared/fields.ts';
import { GENERATION_CANCELLED, type GenerationAnswer } from '../../shared/generation-answers.ts';
import { getImageGenerationAttemptCount } from '../../shared/providers.ts';
import { variationJobId } from '../../shared/variation-jobs.ts';
import type { ImageVariation, NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { type NodeUpdate, patchOf } from '../document/document.ts';
import {
  addImageResults,
  imageSettingsOf,
  resultUrlsOf,
} from '../document/results/image-results.ts';
import { freshMediaUrl } from '../document/results/media-key.ts';
import { addGenerations } from '../document/results/result-generations.ts';
import { withoutVariations } from '../document/results/shown-picture.ts';
import { getImageInputs } from './image-inputs.ts';
import { buildImageRequest, countVariations } from './image-request.ts';
import { describeFailure } from './node-failure.ts';
import { isAnswerLost, isCancelled, waitFor } from './requests.ts';
import type { Maker, Run } from './run.ts';

type Ask = (extra: Partial<ImageGenerationRequest>) => Promise<GenerationAnswer>;

/** Makes the pictures of a node: all in one request, or each in its own. */
export const generateImages: Maker = async (run, workflowId, { generateImage }) => {
  const { node, nodes, prompt } = run;
  const generationInputs = getImageInputs(node, nodes);
  const images = generationInputs.flatMap(({ sourceUrl }) => sourceUrl ?? []);
  const count = countVariations(node, images.length);
  const request = { ...buildImageRequest(node, nodes, { prompt, images }), workflowId };

  const ask: Ask = async (extra) => {
    run.change({ generationCancelable: false });
    const answer = await generateImage(withoutUndefined({ ...request, ...extra }));
    if (answer.status === 'pending' || answer.resultUrl) return answer;
    throw new Failure('No image data returned from server');
  };

  run.change(withoutVariations);
  const isOneEach = getImageGenerationAttemptCount(request.imageModel, count) > 1;
  const made = isOneEach ? await makeApart(run, count, ask) : await makeTogether(run, count, ask);
  run.change((latest) => {
    const patch = patchOf(made, latest);
    const tellsInputs = patch.resultUrl && node.type === 'Image';
    return { errorMessage: undefined, ...patch, ...(tellsInputs && { generationInputs }) };
  });
};

async function makeTogether(run: Run, variations: 1 | 2 | 4, ask: Ask): Promise<NodeUpdate> {
  const { runId, jobId } = run;
  const answer = await ask({ variations, runId, jobId });
  if (answer.status === 'pending') return waitFor([answer]);
  const urls = resultUrlsOf(answer).map(freshMediaUrl);
  return (latest) => ({
    status: 'success',
    ...addResults(run, latest, urls, [answer]),
    ...(answer.missingResults && describeLosses({ errorMessage: answer.missingResults })),
  });
}

const addResults = (
  run: Run,
  latest: WorkflowNode,
  urls: readonly string[],
  answers: readonly GenerationAnswer[],
): NodePatch => ({
  ...addImageResults(latest, urls, imageSettingsOf(run.node)),
  ...addGenerations(latest, answers),
  isUploadedAsset: false,
});

async function makeApart(run: Run, count: 1 | 2 | 4, ask: Ask): Promise<NodeUpdate> {
  const { runId, jobId, node } = run;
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
  const urlsOf = (list: readonly ImageVariation[]) => list.flatMap(({ url }) => url ?? []);
  // Earlier pictures stay in sight until the new ones are there.
  const showsSlots = (latest: WorkflowNode) => {
    const urls = urlsOf(slots);
    return resultUrlsOf(latest).every((url) => urls.includes(url));
  };
  const addMade = (latest: WorkflowNode): NodePatch => {
    const urls = urlsOf(shownSlots());
    return urls.length > 0 ? addResults(run, latest, urls, Object.values(made)) : {};
  };
  const show = () =>
    run.change((latest) => ({
      ...addMade(latest),
      ...(showsSlots(latest) && { imageVariations: shownSlots() }),
      carouselIndex: latest.carouselIndex ?? 0,
    }));

  async function makeOne(index: number) {
    if (!run.isCurrent() || isStopped(index)) return;
    try {
      const answer = await ask({
        variations: 1,
        runId: runId ?? jobId,
        jobId: variationJobId(jobId, index + 1),
      });
      if (isStopped(index)) return;
      if (answer.status === 'pending') {
        pending.push(answer);
        return;
      }
      slots[index] = { status: 'success', url: freshMediaUrl(answer.resultUrl ?? '') };
      made[index] = answer;
    } catch (error) {
      if (isCancelled(error)) {
        slots[index] = { status: 'failed', cancelled: true };
        return show();
      }
      console.error('[Generation] A variation failed:', messageOf(error));
      if (isAnswerLost(error)) {
        pending.push({ status: 'pending' });
        return;
      }
      slots[index] = { status: 'failed' };
      failures.push(describeFailure(node, error, { instanceId: jobId, runId, jobId }));
    }
    show();
  }

  show();
  await Promise.all(slots.map((_, index) => makeOne(index)));

  const settled = shownSlots();
  const isPending = settled.some(({ status }) => status === 'generating');
  const urls = urlsOf(settled);
  if (isPending) {
    return (latest) => ({
      ...addMade(latest),
      ...waitFor(pending),
      ...(showsSlots(latest) && { imageVariations: settled }),
    });
  }
  if (settled.every(({ cancelled }) => cancelled)) throw new Failure(GENERATION_CANCELLED);
  if (urls.length === 0) {
    return {
      status: 'error',
      imageVariations: undefined,
      errorMessage: 'All variation generations failed',
      ...failures[0],
    };
  }
  return (latest) => {
    const keepsSlots = showsSlots(latest) && settled.some(({ cancelled }) => cancelled);
    return {
      ...addMade(latest),
      status: 'success',
      imageVariations: keepsSlots ? settled : undefined,
      ...(keepsSlots && { carouselIndex: clampIndex(latest.carouselIndex, count) }),
      ...(urls.length < count && describeLosses(failures[0])),
    };
  };
}

/** The pictures are there; why the others are not stands in the details. */
export const describeLosses = ({
  errorMessage,
  generationErrorDetails,
}: NodePatch = {}): NodePatch => ({
  errorMessage: 'Some variations failed',
  generationErrorDetails: errorMessage
    ? { ...generationErrorDetails, providerMessage: errorMessage }
    : undefined,
});
