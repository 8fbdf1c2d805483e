import type { VideoMode } from '../provider-adapter.ts';
import type { VideoRequest } from '../providers/provider.ts';
import { type GenerationKind, textOf } from './handler.ts';
import { findSourceVideo } from './source-video.ts';
import { readVideoInputs } from './video-inputs.ts';

export const videoGeneration: GenerationKind<VideoRequest> = {
  type: 'video',
  defaultModel: 'veo-3.1',
  branchesOf: ({ videos = [] }) => videos,
  refuse: ({ body, model, modelId }) =>
    modelId.endsWith('-motion-control') && body.videoMode !== 'motion-control'
      ? `${model} is only available in Motion Control mode with a source video and character image.`
      : undefined,
  async prepare(run) {
    const { body, settings, nodeId } = run;
    const source = findSourceVideo(run);
    return {
      ...{ settings, nodeId: nodeId || undefined },
      ...readVideoInputs(body, source),
      sourceVideoAsSent: source.address,
      sourceVideoGeneration: source.generation,
      draftId: source.draftId,
      videoMode: textOf(body.videoMode) as VideoMode | undefined,
      duration: Number(body.duration) || undefined,
      generateAudio: body.generateAudio !== false,
      webSearch: body.webSearch === true,
    };
  },
  describe: ({ body }) => ({
    aspectRatio: textOf(body.aspectRatio) ?? 'Auto',
    resolution: textOf(body.resolution) ?? 'Auto',
  }),
};
