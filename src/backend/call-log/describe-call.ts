/*
 * Works out the descriptive fields of a log entry from a call's request and answer, whose shapes
 * aren't known here. For a request, the model is found first, then its provider in the shared
 * lists, and the two together select the price for an estimated cost. The type of generation is
 * worked out separately, so that entries stored without one can get it later. The answer yields
 * only a message and whether the job is still pending. Nothing here keeps state, so the functions
 * can be called in any order.
 */
import { type Fields, fieldsOf, filledTextOf } from '../../../shared/fields.ts';
import { MORLAVEX_PROVIDER_ID } from '../../../shared/morlavex-managed-models.ts';
import { IMAGE_MODELS, PROVIDERS, VIDEO_MODELS } from '../../../shared/providers.ts';

export type LoggedOperation =
  'Image Generation' | 'Video Generation' | 'Image Description' | 'Prompt Optimization';

/**
 * An empty text or list isn't filled. Other values count if they are truthy, so an object does
 * even without fields.
 */
const isFilled = (value: unknown) =>
  typeof value === 'string' || Array.isArray(value) ? value.length > 0 : Boolean(value);

/** The kind of generation, such as "Text to Image". */
export function typeOf(operation: string, request: unknown) {
  const given = fieldsOf(request);
  const { imageBase64, videoMode } = given;
  switch (operation) {
    case 'Image Generation':
      // Only two or more pictures make a reference. A list of one gives "Image to Image" and an
      // empty list "Text to Image".
      if (given.klingReferenceMode || (Array.isArray(imageBase64) && imageBase64.length > 1)) {
        return 'Reference';
      }
      return isFilled(imageBase64) ? 'Image to Image' : 'Text to Image';
    case 'Video Generation':
      // The order of these checks matters, because a request can match several. An explicit motion
      // or edit mode wins over the pictures sent along, and a clip with both a first and a last
      // frame is "Frame to Video", not "Image to Video".
      if (videoMode === 'motion-control') return 'Motion Control';
      if (videoMode === 'video-edit') return 'Video Edit';
      if (videoMode === 'reference' || isFilled(given.referenceImages)) return 'Reference';
      if (videoMode === 'frame-to-frame' || isFilled(given.lastFrameBase64)) {
        return 'Frame to Video';
      }
      return isFilled(imageBase64) ? 'Image to Video' : 'Text to Video';
    case 'Image Description':
      return 'Image to Text';
    case 'Prompt Optimization':
      return 'Text';
    default:
      return operation;
  }
}

/**
 * Undefined stays undefined, so a switch that the request doesn't mention is left out of the
 * settings instead of shown as "Off".
 */
const onOff = (value: unknown) => (value === undefined ? undefined : value ? 'On' : 'Off');

function settingsOf(given: Fields) {
  const settings = {
    'Aspect Ratio': given.aspectRatio,
    Resolution: given.resolution,
    Duration: typeof given.duration === 'number' ? `${given.duration}s` : undefined,
    Audio: onOff(given.generateAudio),
    Variations: given.variations,
    Mode: given.grokImagineMode,
    'Web Search': onOff(given.webSearch),
    'Thinking Level': given.thinkingLevel,
    'Auto Crop': onOff(given.autoCrop),
  };
  const present = Object.entries(settings).filter(
    ([, value]) => value !== undefined && value !== '',
  );
  return present.length > 0
    ? Object.fromEntries(present.map(([label, value]) => [label, String(value)]))
    : undefined;
}

/**
 * The keys here and in the next table are the provider's id, a space and the model's id. A model
 * in neither table gets no estimate.
 */
const USD_PER_SECOND: Record<string, number> = {
  'google veo-3.1': 0.4,
  'google veo-3.1-fast': 0.15,
};
const CREDITS_PER_SECOND: Record<string, number> = { 'kie kie-veo3-fast': 10, 'kie kie-veo3': 50 };
const USD_PER_CREDIT = 0.005;

const round = (amount: number) => Math.round(amount * 100) / 100;

function costOf(model: string, provider: string, duration: unknown) {
  if (typeof duration !== 'number') return {};
  const usd = USD_PER_SECOND[`${provider} ${model}`];
  if (usd) return { estimatedCostUsd: round(duration * usd) };
  const credits = CREDITS_PER_SECOND[`${provider} ${model}`];
  if (!credits) return {};
  const estimatedCredits = round(duration * credits);
  // For example, 8 seconds of `kie-veo3-fast` take 8 * 10 = 80 credits, which are 80 * 0.005 = 0.4
  // dollars.
  return { estimatedCredits, estimatedCostUsd: round(estimatedCredits * USD_PER_CREDIT) };
}

/** The log fields that come from the request, such as its model and settings. */
export function describeRequest(operation: LoggedOperation, request: unknown) {
  const given = fieldsOf(request);
  const model = [given.imageModel, given.videoModel, given.modelId, given.model]
    .map(filledTextOf)
    .find(Boolean);
  // A model in neither list has no provider, and so no provider name and no cost either.
  const providerId = [...IMAGE_MODELS, ...VIDEO_MODELS].find(({ id }) => id === model)?.provider;
  const providerName =
    providerId === MORLAVEX_PROVIDER_ID
      ? 'Morlavex'
      : PROVIDERS.find(({ id }) => id === providerId)?.name;
  return {
    type: typeOf(operation, request),
    providerId,
    providerName,
    model,
    workflowId: filledTextOf(given.workflowId),
    nodeId: filledTextOf(given.nodeId),
    runId: filledTextOf(given.runId),
    jobId: filledTextOf(given.jobId),
    settings: settingsOf(given),
    ...(model && providerId && costOf(model, providerId, given.duration)),
  };
}

/** The message in an answer, if it has one. */
export const commentOf = (answer: unknown) => {
  const { error, message, msg, detail } = fieldsOf(answer);
  // The order is the priority: an answer with both `error` and `message` is described by its
  // error.
  return [error, message, msg, detail].map(filledTextOf).find(Boolean);
};

/**
 * The whole status has to be this word, in upper or lower case. A longer text that contains it
 * doesn't count.
 */
export const isPending = (answer: unknown) =>
  /^pending$/i.test(filledTextOf(fieldsOf(answer).status) ?? '');
