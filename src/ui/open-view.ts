import { create } from 'zustand';
import type { AgentRunAttachment } from '../../shared/agent/run.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';

/** Pictures and clips that are looked at over the whole window. */
export interface OpenMedia {
  urls: readonly string[];
  /** Where one begins. */
  index: number;
  /** The nodes that have made them. */
  nodeIds: readonly string[];
}

/** The picture of a node as it was when somebody began to edit it. */
export interface EditedPicture {
  node: WorkflowNode;
  imageUrl: string;
  /** Of the canvas, which may be another one by now. */
  openings: number;
}

interface OpenView {
  media?: OpenMedia;
  isAssetLibraryOpen?: boolean;
  /** The node whose picture becomes a reference. */
  assetNodeId?: string;
  editedPicture?: EditedPicture;
  /** Something was done to it, and is nowhere but in the editor. */
  isPictureEdited?: boolean;
  isAssistantOpen?: boolean;
  /** What somebody wants to talk about with the assistant; each time anew. */
  forAssistant?: { attachments: readonly AgentRunAttachment[] };
}

/** Views over the canvas that its parts may open without knowing them. */
export const useOpenView = create<OpenView>(() => ({}));
const { setState } = useOpenView;

/** Before a canvas is shown that is somebody else's. */
export const closeViews = () => setState({}, true);

export const openMedia = (media: OpenMedia) => setState({ media });
export const closeMedia = () => setState({ media: undefined });
export const openAssetLibrary = () => setState({ isAssetLibraryOpen: true });
export const closeAssetLibrary = () => setState({ isAssetLibraryOpen: false });
export const openCreateAsset = (assetNodeId: string) => setState({ assetNodeId });
export const closeCreateAsset = () => setState({ assetNodeId: undefined });
export const openImageEditor = (editedPicture?: EditedPicture) => setState({ editedPicture });
export const closeImageEditor = () =>
  setState({ editedPicture: undefined, isPictureEdited: false });
export const tellPictureEdited = (isPictureEdited: boolean) => setState({ isPictureEdited });
export const closeAssistant = () => setState({ isAssistantOpen: false });
/** Takes the person to where one writes, with what it is about. */
export const addToChat = (attachments: readonly AgentRunAttachment[]) =>
  setState({ isAssistantOpen: true, forAssistant: { attachments } });
export const openAssistant = () => addToChat([]);
export const toggleAssistant = () =>
  useOpenView.getState().isAssistantOpen ? closeAssistant() : openAssistant();
