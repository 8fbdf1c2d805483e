import { pointOutConnection, pointOutNode } from '../../canvas/view/focus.ts';

/** What the names of nodes and connections in the conversation do when they are pressed. */
export const focusActions = {
  onFocusNode: pointOutNode,
  onFocusConnection: pointOutConnection,
};
