import type { VideoGenerationRequest } from '../../../shared/generation-requests.ts';
import type { OrderField } from '../../../shared/generation-settings.ts';
import type { VideoAdapterRequest } from '../providers/provider-adapter.ts';
import type { GenerationKind } from './run.ts';
import { findSourceVideo } from './source-video.ts';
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
  refuse: ({ sent, model, modelId }) =>
    modelId.endsWith('-motion-control') && sent.videoMode !== 'motion-control'
      ? `${model} is only available in Motion Control mode with a source video and character image.`
      : undefined,
  async prepare(run) {
    const { sent, settings, nodeId } = run;
    const { aspectRatio, resolution, duration, videoMode } = sent;
    const told = {
      aspectRatio,
      resolution,
      duration,
      generateAudio: sent.generateAudio !== false,
      webSearch: sent.webSearch === true,
    } satisfies Record<Exclude<OrderField<'video'>, UntoldSetting>, unknown>;
    const source = findSourceVideo(run);
    return {
      ...told,
      videoMode,
      ...(await readVideoInputs(sent, source)),
      sourceVideoProviderGeneration: source.generation,
      draftId: source.draftId,
      callBackUrl: sent.callBackUrl,
      debugImagesDir: settings.IMAGES_DIR,
      debugNodeId: nodeId || undefined,
    };
  },
  describe: ({ sent }) => ({
    aspectRatio: sent.aspectRatio ?? 'Auto',
    resolution: sent.resolution ?? 'Auto',
  }),
};
