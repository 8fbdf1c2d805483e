/*
 * Turns a generated take into a review record, either from the facts that came with it or from a
 * model that looks at its picture or video. All ways in share one base record, which already holds
 * a verdict and a reason. A model's answer is laid over that record, and when the model fails the
 * base record still stands. The result address decides whether a model is asked at all, and its
 * form decides how the take is looked at.
 */
import { TAKE_VERDICTS } from '../../../shared/agent/run.ts';
import { messageOf } from '../../../shared/failure.ts';
import { withoutUndefined } from '../../../shared/fields.ts';
import type { ManagedModelOptions } from '../model/index.ts';
import type { NewTakeReview } from '../state/workflow-agent-state.ts';

export interface TakeToReview extends NewTakeReview {
  /** A picture that represents the whole clip. */
  reviewFrameUrl?: string;
}

/**
 * The cast lets `includes` test any value, so a missing or unlisted verdict simply gives false and
 * the default for the take applies.
 */
const wasGivenVerdict = ({ verdict }: TakeToReview) =>
  (TAKE_VERDICTS as readonly unknown[]).includes(verdict);

/**
 * Fills the gaps of a take. Without a listed verdict, a take with a `resultUrl` gets
 * 'needs_human_review' and one without gets 'rewrite'. An empty `reason` or `source` counts as
 * missing, because `||` is used.
 */
function baseReview(take: TakeToReview, source: string): NewTakeReview {
  const { nodeId, resultUrl, modelId, prompt, reason, verdict } = take;
  return withoutUndefined({
    nodeId,
    resultUrl,
    modelId,
    prompt,
    verdict: wasGivenVerdict(take) ? verdict : resultUrl ? 'needs_human_review' : 'rewrite',
    reason:
      reason ||
      (resultUrl
        ? 'Generation completed and should be reviewed before it becomes sequence canon.'
        : 'No result URL was available, so this take cannot be accepted as completed footage.'),
    source: take.source || source,
  });
}

/** Records that a take exists, without asking a model. */
export const makeAutomaticTakeReview = (take: TakeToReview) =>
  baseReview(take, 'automatic_generation_completion');

/** Records the assistant's own review, without asking another model. */
export const recordTakeWithoutModel = (take: TakeToReview): NewTakeReview => ({
  ...baseReview(take, 'agent_tool'),
  visualReview: {
    status: 'skipped',
    reason: 'No result URL was available for model review.',
  },
});

/** Asks a model to review a take. If none is available, the known facts are recorded. */
export async function makeModelTakeReview(
  take: TakeToReview,
  options: ManagedModelOptions = {},
): Promise<NewTakeReview> {
  const { resultUrl, reviewFrameUrl } = take;
  if (!resultUrl) return recordTakeWithoutModel(take);
  // Built before the try, since both the success and the failure answer extend it.
  const review = baseReview(take, 'agent_tool');
  const isClip = isVideoAddress(resultUrl);
  // A frame is only used for clips; for a picture the result itself is looked at.
  const frame = isClip ? reviewFrameUrl : undefined;
  try {
    // Loaded inside the try, so a failed import also ends as a skipped review.
    const { analyzeVideo, readImage } = await import('./perception.ts');
    const look = isClip && !frame ? analyzeVideo : readImage;
    const { analysis, model } = await look(frame ?? resultUrl, promptFor(take, frame), options);
    return {
      ...review,
      verdict: verdictIn(analysis) ?? review.verdict,
      reason: analysis,
      modelAnalysis: analysis,
      reviewModel: model,
      visualReview: {
        status: frame ? 'completed_video_frame' : isClip ? 'completed_video' : 'completed',
        provider: 'litellm',
        model,
        ...(isClip && { reviewFrameUrl: frame ?? resultUrl }),
      },
    };
  } catch (error) {
    // A cancelled call must end as cancelled. Without this line it would be recorded as a model
    // that was unavailable.
    options.signal?.throwIfAborted();
    const reason = messageOf(error);
    return { ...review, visualReview: { status: 'skipped_model_unavailable', reason } };
  }
}

/**
 * The extension must end the path: `a.MP4?x=1` is a clip, `a.png?src=b.mp4` is not.
 */
const isVideoAddress = (url: string) =>
  /^[^?#]*\.(mp4|mov|webm|m4v)($|[?#])/i.test(url) || url.includes('/videos/');

/** Finds the verdict in the model's answer, which may use bold text. */
function verdictIn(analysis: string) {
  // Spaces and asterisks are skipped on both sides of the colon, so `**Verdict:** word` is read
  // like `Verdict: word`.
  const [, word = ''] =
    new RegExp(`\\bverdict[\\s*]*:[\\s*]*(${TAKE_VERDICTS.join('|')})\\b`, 'i').exec(analysis) ??
    [];
  return TAKE_VERDICTS.find((verdict) => verdict === word.toLowerCase());
}

/**
 * The "Verdict" label asked for here is the one `verdictIn` searches for. Lines for an absent
 * frame or model id are falsy and get filtered out.
 */
const promptFor = ({ prompt, modelId }: TakeToReview, frame: string | undefined) =>
  [
    'Review this generated take against the prompt it was made from, and for its usefulness in production.',
    'Answer with exactly these labels: Verdict, Reason, SuggestedAction.',
    `Allowed verdicts: ${TAKE_VERDICTS.join(', ')}.`,
    frame && 'The image is a representative frame of the generated video.',
    prompt ? `Intended prompt:\n${prompt}` : 'No intended prompt was given.',
    modelId && `Generation model: ${modelId}`,
  ]
    .filter(Boolean)
    .join('\n\n');
