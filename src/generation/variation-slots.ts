import type { GenerationResult } from '../../shared/generation-answers.ts';
import type { ImageVariation, NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { resultUrlsOf } from '../document/results/image-results.ts';
import { freshMediaUrl } from '../document/results/media-key.ts';
import { addPictures } from './image-outcome.ts';
import type { NodeRun } from './node-run.ts';

const CANCELLED: ImageVariation = { status: 'failed', cancelled: true };

export const urlsOf = (slots: readonly ImageVariation[]) => slots.flatMap(({ url }) => url ?? []);

/** Tracks the pictures that are generated in separate requests, each in its place on the card. */
export function createVariationSlots(run: NodeRun, count: number) {
  const slots: ImageVariation[] = Array.from({ length: count }, () => ({ status: 'generating' }));
  const answers: GenerationResult[] = [];
  const isStopped = (index: number) => run.stoppedVariations.has(index);
  const current = () => slots.map((slot, index) => (isStopped(index) ? CANCELLED : slot));

  /** Whether the card shows these slots. If the node has earlier pictures, it goes on showing those. */
  const areShown = (latest: WorkflowNode) => {
    const urls = urlsOf(slots);
    return resultUrlsOf(latest).every((url) => urls.includes(url));
  };

  const addMade = (latest: WorkflowNode): NodePatch => {
    const urls = urlsOf(current());
    return urls.length > 0 ? addPictures(run, latest, urls, Object.values(answers)) : {};
  };

  return {
    /** The current state of each variation. */
    current,
    isStopped,
    areShown,
    addMade,

    fill(index: number, answer: GenerationResult) {
      slots[index] = { status: 'success', url: freshMediaUrl(answer.resultUrl ?? '') };
      answers[index] = answer;
    },

    fail(index: number) {
      slots[index] = { status: 'failed' };
    },

    cancel(index: number) {
      slots[index] = CANCELLED;
    },

    show() {
      run.change((latest) => ({
        ...addMade(latest),
        ...(areShown(latest) && { imageVariations: current() }),
        carouselIndex: latest.carouselIndex ?? 0,
      }));
    },
  };
}
