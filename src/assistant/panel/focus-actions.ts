import { focusCanvasConnection, focusCanvasNode } from '../../canvas/view/focus.ts';

/** What the names of nodes and connections in the conversation do when they are pressed. */
export const focusActions = {
  onFocusNode: focusCanvasNode,
  onFocusConnection: focusCanvasConnection,
};
