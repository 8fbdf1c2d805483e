/*
 * Builds finished nodes for media that didn't come from a generation. Each kind has its own maker,
 * which adds the shape and display settings to the fields common to uploads. Pictures and videos
 * are measured for their aspect ratio, and sounds get a fixed one. A picture given as a data URL
 * is uploaded first, and then takes the same path as other pictures.
 */
import type { MediaKind } from '../../shared/media-types.ts';
import { nearestAspectLabel } from '../../shared/models/aspect-ratio.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { dataUrlToBlob } from '../backend/data-url.ts';
import { uploadMedia } from '../backend/media.ts';
import { createNodeId } from '../document/node-id.ts';
import type { CanvasPoint } from '../document/places/points.ts';
import { measurePicture } from './measure-results.ts';
import { measureVideo } from './video-frames.ts';

interface UploadedMedia extends CanvasPoint {
  /** The address of the media in the library. */
  resultUrl: string;
  name: string;
  mimeType?: string;
  /** The aspect ratio of a picture, if it was measured before. */
  resultAspectRatio?: string;
}

/**
 * Called anew for each node, so that ids are unique and no two nodes share an array.
 */
const common = () => ({
  id: createNodeId(),
  status: 'success' as const,
  model: 'Upload',
  isUploadedAsset: true,
  parentIds: [],
  choice: { unchosen: ['aspectRatio' as const] },
});

const makers: Record<MediaKind, (media: UploadedMedia) => Promise<WorkflowNode>> = {
  // The name serves as both prompt and title here, while a direct call of createUploadedImageNode
  // sets no title.
  image: async ({ name, ...media }) => ({
    ...(await createUploadedImageNode({ ...media, prompt: name })),
    title: name,
  }),
  async video({ name, mimeType, ...media }) {
    // Videos are measured even if a ratio was passed in, and the measured one replaces it below.
    const resultAspectRatio = await measureVideo(media.resultUrl);
    return {
      ...common(),
      ...media,
      type: 'Video',
      prompt: name,
      title: name,
      resultAspectRatio,
      aspectRatio: nearestAspectLabel(resultAspectRatio),
      resolution: 'Auto',
      uploadedAssetMimeType: mimeType,
    };
  },
  audio: async ({ name, mimeType, ...media }) => ({
    ...common(),
    ...media,
    type: 'Audio',
    prompt: name,
    title: name,
    resultAspectRatio: '16/9',
    aspectRatio: '16:9',
    resolution: 'Auto',
    uploadedAssetMimeType: mimeType,
    audioViewMode: 'waveform',
  }),
};

/** Creates a finished node for uploaded media. */
export const createUploadedNode = (kind: MediaKind, media: UploadedMedia) => makers[kind](media);

export async function createUploadedImageNode({
  resultUrl,
  prompt,
  x,
  y,
  resultAspectRatio: measured,
}: Omit<UploadedMedia, 'name'> & { prompt: string }): Promise<WorkflowNode> {
  // A known ratio saves loading the picture again to measure it.
  const resultAspectRatio = measured ?? (await measurePicture(resultUrl));
  return {
    ...common(),
    type: 'Image',
    x,
    y,
    prompt,
    resultUrl,
    resultAspectRatio,
    aspectRatio: nearestAspectLabel(resultAspectRatio),
    resolution: 'Auto',
  };
}

export async function saveImageDataUrlAsNode({
  dataUrl,
  ...place
}: CanvasPoint & { dataUrl: string; prompt: string }) {
  const picture = await dataUrlToBlob(dataUrl);
  // The node gets the library address instead of the data itself. If the upload fails, no node is
  // made.
  const { url } = await uploadMedia(picture, { type: 'images', prompt: place.prompt });
  return createUploadedImageNode({ ...place, resultUrl: url });
}
