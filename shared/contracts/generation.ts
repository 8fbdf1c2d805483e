import type { z } from 'zod';
import type { GenerationResult, GenerationStatusResponse } from '../generation-answers.ts';
import type { ImageGenerationRequest, VideoGenerationRequest } from '../generation-requests.ts';
import {
  anyObject,
  type Delivery,
  type Done,
  type Kinds,
  type RequestContracts,
  repeatable,
  typed,
} from './request.ts';

/** A payload that is passed on unchecked, because the service that generates checks it. */
const unread = <Request>() => anyObject as unknown as (kinds: Kinds) => z.ZodType<Request, Request>;

const order = ({ fields, filledText }: Kinds) =>
  fields({ nodeId: filledText, workflowId: filledText, jobId: filledText });

const askedNode = ({ fields, filledText }: Kinds) =>
  fields({
    nodeId: filledText,
    workflowId: filledText.optional(),
    jobId: filledText.optional(),
  });

/** Isn't awaited when the application closes, because the generation continues at the next start. */
const generation: Delivery = {
  mayRepeat: { knownBy: 'jobId' },
  isPaidOrder: true,
  isAwaitedAtEnd: false,
};

export const generationRequests = {
  'image-generation': {
    payload: unread<ImageGenerationRequest>(),
    answer: typed<GenerationResult>(),
    delivery: generation,
  },
  'video-generation': {
    payload: unread<VideoGenerationRequest>(),
    answer: typed<GenerationResult>(),
    delivery: generation,
  },
  'cancel-generation': {
    payload: order,
    /**
     * `stopped` counts the tasks that the provider has stopped. `kept` are the results that were
     * already there while the order was still waiting for others.
     */
    answer: typed<Done & { stopped: number; kept?: GenerationStatusResponse }>(),
    delivery: repeatable,
  },
  /** Cancels an order if nothing of it is at its service. Any other goes on. */
  'withdraw-generation': {
    payload: order,
    answer: typed<{ isWithdrawn: boolean }>(),
    delivery: repeatable,
  },
  'generation-status': {
    payload: askedNode,
    answer: typed<GenerationStatusResponse>(),
    delivery: repeatable,
  },
  'generation-statuses': {
    payload: (kinds) => kinds.fields({ nodes: kinds.z.array(askedNode(kinds)) }),
    /** One for each node, in the same order; null when the status is unknown. */
    answer: typed<(GenerationStatusResponse | null)[]>(),
    delivery: repeatable,
  },
} satisfies RequestContracts;
