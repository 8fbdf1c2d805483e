import type { CanvasAction } from './action.ts';
import { addAssets } from './add-assets.ts';
import { addNode } from './add-node.ts';
import { addAllToChat, addShownToChat } from './add-to-chat.ts';
import { analyzeImage } from './analyze-image.ts';
import { copy, paste } from './clipboard.ts';
import { copyRunData } from './copy-run-data.ts';
import { createAsset } from './create-asset.ts';
import { deleteSelection } from './delete-selection.ts';
import { duplicate, duplicateWithResults } from './duplicate.ts';
import { editPicture } from './edit-picture.ts';
import { enhanceDraft } from './enhance-draft.ts';
import { generateSelection } from './generate-selection.ts';
import { groupNodes, ungroupNodes } from './group.ts';
import { combine, split } from './image-stack.ts';
import { motionControl } from './motion-control.ts';
import { saveGroupAsBlueprint } from './save-blueprint.ts';
import { saveAll, saveShown } from './save-to-device.ts';
import { clearSelection, selectAll } from './selection.ts';
import { textToImage } from './text-to-image.ts';
import { textToVideo } from './text-to-video.ts';
import { redo, undo } from './undo.ts';
import { upload } from './upload.ts';
import { viewMedia } from './view-media.ts';
import { writeContent } from './write-content.ts';

/** Every action of the canvas. The shortcuts come from this list, and the menus choose from it. */
export const canvasActions = {
  upload,
  addAssets,
  createAsset,
  editPicture,
  addImage: addNode('Image'),
  addVideo: addNode('Video'),
  addText: addNode('Text'),
  addAudio: addNode('Audio'),
  addLink: addNode('Link'),
  addVideoTrim: addNode('Video Trim'),
  addAudioTrim: addNode('Audio Trim'),
  editVideo: addNode('Video', { name: 'Video Edit', fields: { videoMode: 'video-edit' } }),
  motionControl,
  enhanceDraft,
  analyzeImage,
  writeContent,
  textToVideo,
  textToImage,
  generateSelection,
  undo,
  redo,
  copy,
  paste,
  duplicate,
  duplicateWithResults,
  groupNodes,
  ungroupNodes,
  saveGroupAsBlueprint,
  combine,
  split,
  viewMedia,
  saveShown,
  saveAll,
  addShownToChat,
  addAllToChat,
  copyRunData,
  deleteSelection,
  selectAll,
  clearSelection,
} satisfies Record<string, CanvasAction>;
