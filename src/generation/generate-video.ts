/*
 * Orders the clip of a video node and writes the answer back to it. `readInputs` may first have to
 * take the last frame of a clip, and some modes then need their source clip measured. Only after
 * both is it checked that the run is still current, and a single request goes out. The answer
 * either leaves the node loading or adds a clip to its results, while failures are thrown to the
 * caller.
 */
import { Failure } from '../../shared/failure.ts';
import { withoutUndefined } from '../../shared/fields.ts';
import type { OrderField } from '../../shared/generation-settings.ts';
import { getRequestedModelId } from '../../shared/models/model-settings.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { getNodeSettings } from '../document/changes/node-order.ts';
import { describeSource } from '../document/inputs/input-sources.ts';
import { slashRatio } from '../document/results/image-results.ts';
import { freshMediaUrl } from '../document/results/media-key.ts';
import { addGenerations } from '../document/results/result-generations.ts';
import { addVideoResults, videoSettingsOf } from '../document/results/video-results.ts';
import { pendingPatch } from './answers.ts';
import { type Maker, type NodeRun, noteInputs } from './node-run.ts';
import { getVideoInputs, type VideoInputs } from './video-inputs.ts';

/**
 * The returned picture is sent as the start image.
 */
type ExtractLastVideoFrame = (clip: WorkflowNode) => Promise<string>;

/** Generates the clip of a video node from its prompt and inputs. */
export const generateVideo: Maker = async (
  run,
  workflowId,
  { generateVideo, extractLastVideoFrame, measureSource },
) => {
  const { node, runId, jobId } = run;
  const inputs = await readInputs(run, extractLastVideoFrame);
  // Other modes skip the measuring, and so does a measured mode without a source clip.
  const source = isMeasured(inputs) ? inputs.motionReferenceUrl : undefined;
  const motionReferenceMeasures = source ? await measureSource(source) : undefined;
  // Both can take long. If the run was cancelled meanwhile, nothing is ordered.
  if (!run.isCurrent()) return;
  // These three fields serve the node and the settings below. What remains in `media`, including
  // the mode, goes into the request as it is.
  const { generationInputs, sourceRatio, extendsNatively, ...media } = inputs;
  const told = getNodeSettings(node, run.nodes);
  // The shape of the source wins over the node's setting: a source of 9:16 is ordered as 9:16 even
  // if the node says 16:9. A native extension sends no shape. `satisfies` makes the type check
  // fail if an order field of videos is left out here.
  const settings = {
    aspectRatio: extendsNatively ? undefined : (sourceRatio ?? told.aspectRatio),
    resolution: told.resolution,
    duration: told.videoDuration,
    generateAudio: told.generateAudio,
    grokImagineMode: told.grokImagineMode,
    webSearch: told.webSearch,
    autoCrop: told.autoCrop,
  } satisfies Record<OrderField<'video'>, unknown>;
  // Cleared before the order is sent, because from then on deleting the node must not end the run:
  // undo can bring the node back, and its result is still wanted.
  run.change({ generationCancelable: false, ...noteInputs(run, generationInputs) });
  const answer = await generateVideo(
    withoutUndefined({
      workflowId,
      runId,
      jobId,
      nodeId: node.id,
      prompt: run.prompt,
      ...media,
      ...settings,
      motionReferenceMeasures,
      videoModel: getRequestedModelId(node),
    }),
  );
  if (answer.status === 'pending') {
    // The run ends here without a clip, and the node keeps loading with the start time of the
    // order, if the answer has one.
    run.change({ ...pendingPatch([answer]), errorMessage: undefined });
    return;
  }
  if (!answer.resultUrl) throw new Failure('No video data returned from server');
  const resultUrl = freshMediaUrl(answer.resultUrl);
  // Results are added to the latest state, so changes made during the wait are kept, but the
  // clip's settings come from the node as it was ordered.
  run.change((latest) => ({
    status: 'success',
    ...addVideoResults(latest, [resultUrl], videoSettingsOf(node)),
    ...addGenerations(latest, [answer]),
    resultAspectRatio: slashRatio(sourceRatio ?? node.aspectRatio),
    isUploadedAsset: false,
    errorMessage: undefined,
  }));
};

/** Whether the order depends on how long and how large its clip is. */
const isMeasured = ({ videoMode }: VideoInputs) =>
  videoMode === 'video-edit' || videoMode === 'extend' || videoMode === 'motion-control';

/** Reads the inputs. If the model can't extend clips, the last frame becomes the start image. */
async function readInputs(
  { node, nodes }: NodeRun,
  extractLastVideoFrame: ExtractLastVideoFrame,
): Promise<VideoInputs> {
  // `lastFrameNeededOf` is taken out here so that the clip's node doesn't end up in the request.
  const { lastFrameNeededOf: clip, ...inputs } = getVideoInputs(node, nodes);
  if (!clip) return inputs;
  const imageBase64 = await extractLastVideoFrame(clip);
  const source = describeSource(clip, { sourceKind: 'video-last-frame', sourceUrl: imageBase64 });
  // The clip is noted as an ordinary image input, with the frame as its source, and replaces the
  // inputs listed before.
  return { ...inputs, imageBase64, generationInputs: [{ ...source, role: 'image' }] };
}
