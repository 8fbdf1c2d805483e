import type { CanvasAction } from './action.ts';
import { addNode } from './add-node.ts';
import { copy, paste } from './clipboard.ts';
import { deleteSelection } from './delete-selection.ts';
import { duplicate, duplicateWithResults } from './duplicate.ts';
import { enhanceDraft } from './enhance-draft.ts';
import { generateSelection } from './generate-selection.ts';
import { groupNodes, ungroupNodes } from './group.ts';
import { combine, split } from './image-stack.ts';
import { motionControl } from './motion-control.ts';
import { saveAll, saveShown } from './save-to-device.ts';
import { clearSelection, selectAll } from './selection.ts';
import { textToImage } from './text-to-image.ts';
import { textToVideo } from './text-to-video.ts';
import { redo, undo } from './undo.ts';
import { writeContent } from './write-content.ts';

/** Everything that a person can do with the canvas. Menus and shortcuts are drawn from this list. */
export const canvasActions = {
  addImage: addNode('Image'),
  addVideo: addNode('Video'),
  addText: addNode('Text'),
  addAudio: addNode('Audio'),
  editVideo: addNode('Video', { name: 'Video Edit', fields: { videoMode: 'video-edit' } }),
  motionControl,
  enhanceDraft,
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
  combine,
  split,
  saveShown,
  saveAll,
  deleteSelection,
  selectAll,
  clearSelection,
} satisfies Record<string, CanvasAction>;
