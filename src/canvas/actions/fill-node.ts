import { messageOf } from '../../../shared/failure.ts';
import { nearestAspectLabel } from '../../../shared/models/aspect-ratio.ts';
import { getUploadedAssetDisplayName } from '../../../shared/uploaded-asset-name.ts';
import { isNodeAtWork, type NodePatch } from '../../../shared/workflow-node.ts';
import { uploadMedia } from '../../backend/media.ts';
import { getConnectedInputs } from '../../document/inputs/connected-inputs.ts';
import { indexNodes } from '../../document/node-index.ts';
import { getNodeDisplayUrl } from '../../document/results/shown-picture.ts';
import { getVideoFrameSource } from '../../document/results/video-moment.ts';
import { canvas } from '../../document/store.ts';
import { measurePicture } from '../../generation/measure-results.ts';
import {
  addPendingMedia,
  changePendingMedium,
  changeProjectOfMedium,
  isMediumPending,
  removePendingMedia,
} from '../uploads/pending-media.ts';

/**
 * The kind of file that this node can take from the computer; undefined once it has or awaits a result.
 */
export function acceptedFileKind(id: string): 'image' | 'audio' | undefined {
  const index = indexNodes(canvas.getState().nodes);
  const node = index.get(id);
  if (!node || isNodeAtWork(node) || getNodeDisplayUrl(node) || isMediumPending(id))
    return undefined;
  if (node.type === 'Audio') return 'audio';
  const isFed = getConnectedInputs(node, index).length > 0 || getVideoFrameSource(node, index);
  return node.type === 'Image' && !isFed ? 'image' : undefined;
}

type Fill = (file: File, onProgress: (share: number) => void) => Promise<NodePatch>;

const UPLOADED = { status: 'success', model: 'Upload', isUploadedAsset: true } as const;

const fillWithSound: Fill = async (file, onProgress) => {
  const name = getUploadedAssetDisplayName(file.name, 'Audio');
  const { url } = await uploadMedia(file, { type: 'audios', prompt: name, onProgress });
  return {
    ...UPLOADED,
    title: name,
    prompt: name,
    resultUrl: url,
    uploadedAssetMimeType: file.type,
    audioViewMode: 'waveform',
  };
};

const fillWithPicture: Fill = async (file, onProgress) => {
  const name = getUploadedAssetDisplayName(file.name);
  const { url } = await uploadMedia(file, { type: 'images', prompt: name, onProgress });
  const resultAspectRatio = await measurePicture(url);
  return {
    ...UPLOADED,
    resultUrl: url,
    resultAspectRatio,
    ...(resultAspectRatio && { aspectRatio: nearestAspectLabel(resultAspectRatio) }),
  };
};

/** Uploads a file into an empty node. Answers with the trouble, if there was any. */
export async function fillNode(id: string, file: File): Promise<string | undefined> {
  const isSound = canvas.getNode(id)?.type === 'Audio';
  const fill = isSound ? fillWithSound : fillWithPicture;
  const name = getUploadedAssetDisplayName(file.name);
  addPendingMedia([{ id, name, kind: isSound ? 'audio' : 'image' }]);
  try {
    const patch = await fill(file, (share) => changePendingMedium(id, { share }));
    await changeProjectOfMedium(id, () => [{ kind: 'patch', id, patch }]);
    return undefined;
  } catch (error) {
    return messageOf(error);
  } finally {
    removePendingMedia([id]);
  }
}
