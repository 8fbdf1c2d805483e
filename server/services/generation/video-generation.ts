/*
 * Turns a request for a video into the order that a provider's adapter receives. `prepare` first
 * looks for the source video, because both the measures and the media depend on it. The measures
 * come next, so a source that can't be measured stops the order before any media are read. The
 * rest of the object tells the shared generation code how to parse, refuse and describe such a
 * request.
 */
import { Failure } from '../../../shared/failure.ts';
import type { VideoGenerationRequest } from '../../../shared/generation-requests.ts';
import type { OrderField } from '../../../shared/generation-settings.ts';
import { takeSettingsFromSource } from '../../../shared/models/source-settings.ts';
import { isFFmpegAvailable } from '../../utils/ffmpeg.ts';
import { installAdvice } from '../../utils/installed-programs.ts';
import { measureClip } from '../library/measure-clip.ts';
import type { VideoAdapterRequest } from '../providers/provider-adapter.ts';
import type { GenerationKind, NodeRun } from './node-run.ts';
import { findSourceVideo, type SourceVideo } from './source-video.ts';
import { readVideoInputs } from './video-inputs.ts';

/** No service here takes them. */
type UntoldSetting = 'grokImagineMode' | 'autoCrop';

export const videoGeneration: GenerationKind<VideoGenerationRequest, VideoAdapterRequest> = {
  type: 'video',
  defaultModel: 'gemini-omni',
  async read(body) {
    // The validator comes with the first request, since it would hold up the start.
    const { videoGenerationRequest } = await import('../../../shared/generation-requests.ts');
    return videoGenerationRequest.parse(body);
  },
  modelOf: ({ videoModel }) => videoModel,
  branchesOf: ({ videos = [] }) => videos,
  // The mode decides, not the inputs: 'fal-known-motion-control' in the mode 'reference' is
  // refused even if a source video is there.
  refuse: ({ sent, model, modelId }) =>
    modelId.endsWith('-motion-control') && sent.videoMode !== 'motion-control'
      ? `${model} is only available in Motion Control mode with a source video and character image.`
      : undefined,
  async prepare(run) {
    const { sent, settings, nodeId } = run;
    const { videoMode } = sent;
    const source = findSourceVideo(run);
    const { sourceMeasures, ...measures } = await chooseMeasures(run, source);
    // `satisfies` makes the compiler complain when a new order field for videos is neither passed
    // on here nor listed in UntoldSetting. Sound is on unless the request says false; web search
    // is off unless it says true.
    const told = {
      ...measures,
      generateAudio: sent.generateAudio !== false,
      webSearch: sent.webSearch === true,
    } satisfies Record<Exclude<OrderField<'video'>, UntoldSetting>, unknown>;
    return {
      ...told,
      videoMode,
      sourceMeasures,
      ...(await readVideoInputs(sent, source)),
      sourceVideoProviderGeneration: source.generation,
      draftId: source.draftId,
      callBackUrl: sent.callBackUrl,
      debugImagesDir: settings.IMAGES_DIR,
      debugNodeId: nodeId || undefined,
    };
  },
  // Taken from the request, so it says 'Auto' even where the order gets its shape from the source.
  describe: ({ sent }) => ({
    aspectRatio: sent.aspectRatio ?? 'Auto',
    resolution: sent.resolution ?? 'Auto',
  }),
};

/** The modes in which the service has to know how long and how large the source is. */
const SOURCE_MODES = ['video-edit', 'extend', 'motion-control'];

/** The shape, size and length to order. Those of an edit or an extension depend on its source. */
async function chooseMeasures(
  { sent, modelId }: NodeRun<VideoGenerationRequest>,
  { address }: SourceVideo,
) {
  const { aspectRatio, resolution, duration, videoMode } = sent;
  const asked = { aspectRatio, resolution, duration };
  // Without a source, or in a mode such as 'draft-enhance', the settings go on as asked and
  // nothing is measured.
  if (!address || !SOURCE_MODES.includes(videoMode ?? '')) {
    return { ...asked, sourceMeasures: undefined };
  }
  // The server's own measures win over those sent with the request, which count only when it has
  // none.
  const sourceMeasures = (await measureClip(address)) ?? sent.motionReferenceMeasures;
  // Only a missing FFmpeg is refused here. If it is installed but the clip gives no measures, the
  // order goes on with `sourceMeasures` undefined.
  if (!sourceMeasures && !(await isFFmpegAvailable())) {
    throw new Failure(
      `The source video can't be measured, so nothing was ordered: FFmpeg is not installed. ${installAdvice('ffmpeg')}`,
      { statusCode: 400 },
    );
  }
  // Motion control passes the measures on but keeps the shape, resolution and length that were
  // asked for.
  if (videoMode !== 'video-edit' && videoMode !== 'extend') return { ...asked, sourceMeasures };
  const settings = takeSettingsFromSource({ ...asked, modelId, videoMode }, sourceMeasures);
  return { ...settings, sourceMeasures };
}
