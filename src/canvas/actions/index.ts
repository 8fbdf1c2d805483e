import type { CanvasAction } from './action.ts';
import { addNode } from './add-node.ts';
import { deleteSelection } from './delete-selection.ts';
import { duplicate, duplicateWithResults } from './duplicate.ts';
import { clearSelection, selectAll } from './selection.ts';
import { textToImage } from './text-to-image.ts';
import { redo, undo } from './undo.ts';
import { writeContent } from './write-content.ts';

/** Everything that a person can do with the canvas. Menus and shortcuts are drawn from this list. */
export const canvasActions = {
  addImage: addNode('Image'),
  addText: addNode('Text'),
  writeContent,
  textToImage,
  undo,
  redo,
  duplicate,
  duplicateWithResults,
  deleteSelection,
  selectAll,
  clearSelection,
} satisfies Record<string, CanvasAction>;
