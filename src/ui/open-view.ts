import type { AgentRunAttachment } from '../../shared/agent/run.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { createAccountStore } from '../backend/kept-for-account.ts';

/** The pictures and clips in the media viewer. */
export interface OpenMedia {
  mediaUrls: readonly string[];
  /** The index of the medium to show first. */
  initialIndex: number;
  /** The nodes that these media belong to. */
  nodeIds: readonly string[];
}

/** The node and its picture as they were when the editor was opened. */
export interface EditedPicture {
  node: WorkflowNode;
  imageUrl: string;
  /** Identifies the canvas that the node is on. Another one may be open by now. */
  openings: number;
}

interface OpenView {
  media?: OpenMedia;
  isAssetLibraryOpen?: boolean;
  /** The node whose picture is being saved as a reference. */
  assetNodeId?: string;
  editedPicture?: EditedPicture;
  /** Whether the editor has unsaved edits. */
  isPictureEdited?: boolean;
  isChatOpen?: boolean;
  /** What to attach to the next message to the assistant. A new object for each request. */
  forAssistant?: { attachments: readonly AgentRunAttachment[] };
}

/** The views over the canvas. Any module can open them without importing them. */
export const useOpenView = createAccountStore<OpenView>(() => ({}));
const { setState } = useOpenView;

export const openMedia = (media: OpenMedia) => setState({ media });
export const closeMedia = () => setState({ media: undefined });
export const openAssetLibraryModal = () => setState({ isAssetLibraryOpen: true });
export const closeAssetLibraryModal = () => setState({ isAssetLibraryOpen: false });
export const openCreateAsset = (assetNodeId: string) => setState({ assetNodeId });
export const closeCreateAsset = () => setState({ assetNodeId: undefined });
export const openImageEditor = (editedPicture?: EditedPicture) => setState({ editedPicture });
export const closeImageEditor = () =>
  setState({ editedPicture: undefined, isPictureEdited: false });
export const tellPictureEdited = (isPictureEdited: boolean) => setState({ isPictureEdited });
export const closeChat = () => setState({ isChatOpen: false });
/** Opens the assistant with these attachments, ready for writing a message. */
export const addToChat = (attachments: readonly AgentRunAttachment[]) =>
  setState({ isChatOpen: true, forAssistant: { attachments } });
export const openChat = () => addToChat([]);
export const toggleChat = () => (useOpenView.getState().isChatOpen ? closeChat() : openChat());
