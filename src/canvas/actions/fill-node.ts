/*
 * Uploads a file from the computer into a node and makes the stored medium the node's result. The
 * node's type leads to a media kind, and the kind to one of three fill functions, each of which
 * uploads the file and answers with a patch. A pending entry is kept under the node's id from
 * before the upload until the patch is applied or something fails. While that entry exists, the
 * node accepts no further file.
 */
import { messageOf } from '../../../shared/failure.ts';
import type { MediaKind } from '../../../shared/media-types.ts';
import { nearestAspectLabel } from '../../../shared/models/aspect-ratio.ts';
import { ownTitleOf } from '../../../shared/node-title.ts';
import { getUploadedAssetDisplayName } from '../../../shared/uploaded-asset-name.ts';
import {
  isNodeAtWork,
  type NodePatch,
  type NodeType,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { uploadMedia } from '../../backend/media.ts';
import { getConnectedInputs } from '../../document/inputs/connected-inputs.ts';
import { getNodeDisplayUrl } from '../../document/results/shown-picture.ts';
import { getVideoFrameSource } from '../../document/results/video-moment.ts';
import { canvas } from '../../document/store.ts';
import { measurePicture } from '../../generation/measure-results.ts';
import { measureVideo } from '../../generation/video-frames.ts';
import {
  addPendingMedia,
  changePendingMedium,
  changeProjectOfMedium,
  isMediumPending,
  removePendingMedia,
} from '../activity/pending-media.ts';

/**
 * The kind of file that this node can take from the computer; undefined once it has or awaits a result.
 */
export function acceptedFileKind(id: string): MediaKind | undefined {
  const index = canvas.getNodeIndex();
  const node = index.get(id);
  if (!node || isNodeAtWork(node) || getNodeDisplayUrl(node) || isMediumPending(id))
    return undefined;
  // A type outside the table gives undefined here, so such a node takes no file.
  const kind = KINDS[node.type];
  // An Audio node takes a file even when something is connected to it. The check below, which
  // turns fed nodes away, is only for the other kinds.
  if (kind === 'audio') return kind;
  const isFed = getConnectedInputs(node, index).length > 0 || getVideoFrameSource(node, index);
  return isFed ? undefined : kind;
}

const KINDS: Partial<Record<NodeType, MediaKind>> = {
  Image: 'image',
  Video: 'video',
  Audio: 'audio',
};

type Fill = (file: File, onProgress: (share: number) => void) => Promise<NodePatch>;

/**
 * The undefined fields are spelled out so that the patch names them too: an upload over a failed
 * attempt carries the removal of its error and of the model chosen for generating.
 */
const UPLOADED: NodePatch = {
  status: 'success',
  errorMessage: undefined,
  generationErrorDetails: undefined,
  model: 'Upload',
  imageModel: undefined,
  videoModel: undefined,
  isUploadedAsset: true,
};

const fillWithSound: Fill = async (file, onProgress) => {
  const name = getUploadedAssetDisplayName(file.name, 'Audio');
  const { url } = await uploadMedia(file, { type: 'audios', prompt: name, onProgress });
  return {
    ...UPLOADED,
    prompt: name,
    resultUrl: url,
    uploadedAssetMimeType: file.type,
    audioViewMode: 'waveform',
  };
};

const fillWithPicture: Fill = async (file, onProgress) => {
  const name = getUploadedAssetDisplayName(file.name);
  const { url } = await uploadMedia(file, { type: 'images', prompt: name, onProgress });
  return { ...UPLOADED, resultUrl: url, ...shapeOf(await measurePicture(url)) };
};

const fillWithClip: Fill = async (file, onProgress) => {
  const name = getUploadedAssetDisplayName(file.name);
  const { url } = await uploadMedia(file, { type: 'videos', prompt: name, onProgress });
  // The address is known only after the upload, so this check can't come earlier. The error ends
  // up in fillNode, which answers with its message and leaves the node unpatched.
  if (!url.startsWith('/library/videos/')) {
    throw new Error('It has no picture, only sound. Choose it in an Audio node.');
  }
  return {
    ...UPLOADED,
    resultUrl: url,
    uploadedAssetMimeType: file.type,
    ...shapeOf(await measureVideo(url)),
  };
};

/**
 * Without a measured ratio the spread adds nothing, so the patch has no aspectRatio and says
 * nothing about the node's chosen format.
 */
const shapeOf = (resultAspectRatio: string | undefined): NodePatch => ({
  resultAspectRatio,
  ...(resultAspectRatio && { aspectRatio: nearestAspectLabel(resultAspectRatio) }),
});

const FILLS = { image: fillWithPicture, video: fillWithClip, audio: fillWithSound };

/** Uploads a file into an empty node. Answers with the trouble, if there was any. */
export async function fillNode(id: string, file: File): Promise<string | undefined> {
  // A node that is gone, or whose type has no kind, is treated as an image.
  const kind = KINDS[canvas.getNode(id)?.type ?? 'Image'] ?? 'image';
  const name = getUploadedAssetDisplayName(file.name);
  addPendingMedia([{ id, name, kind }]);
  try {
    const filled = await FILLS[kind](file, (share) => changePendingMedium(id, { share }));
    // The title is worked out from the node that the patch is applied to, after the upload. A
    // title given in the meantime therefore wins over the file's name.
    const patch = (node: WorkflowNode) => ({ ...filled, title: ownTitleOf(node) || name });
    await changeProjectOfMedium(id, () => [{ kind: 'patch', id, patch }]);
    return undefined;
  } catch (error) {
    return messageOf(error);
  } finally {
    // This runs after success and failure alike. If the entry stayed, acceptedFileKind would go on
    // refusing files for this node.
    removePendingMedia([id]);
  }
}
