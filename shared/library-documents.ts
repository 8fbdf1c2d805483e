import type { NodeType, ProviderGeneration } from './workflow-node.ts';

/** The account for which a project is read or changed. Only its `id` decides about access. */
export interface ProjectAccount {
  id: string;
  email: string;
  displayName: string;
  photoURL: string;
}

/** An account that has used the library on this computer. */
export interface RememberedAccount extends ProjectAccount {
  lastSeenAt: string;
}

/** A document as it is in its file. Fields that this version doesn't know are kept. */
export type StoredDocument = Record<string, unknown>;

/** A project: one canvas with everything on it. */
export interface WorkflowDocument extends StoredDocument {
  id: string;
  title?: string;
  createdAt: string;
  updatedAt: string;
  revision: number;
  coverUrl?: string;
  ownerId: string;
  ownerEmail: string;
  accessAccountIds?: string[];
}

export interface WorkflowSaveResult {
  success: true;
  id: string;
  revision: number;
  updatedAt: string;
}

export interface WorkflowSummary {
  id: string;
  title?: string;
  createdAt?: string;
  updatedAt?: string;
  coverUrl?: string;
  nodeCount: number;
  imageUrls: string[];
  /** True when other accounts on this computer may open the project, too. */
  isShared?: true;
  /** True when the file can't be read as a project. The other fields may then be out of date. */
  isDamaged?: true;
}

/** A project with generations that are still queued. They run only while the project is open. */
export interface WaitingQueue {
  workflowId: string;
  title?: string;
  count: number;
}

/** A saved group of nodes that can be placed on any canvas. */
export interface BlueprintDocument extends StoredDocument {
  id: string;
  name: string;
  description?: string;
  sourceGroupLabel?: string;
  coverUrl?: string;
  nodes: unknown;
  groups: unknown[];
  nodeCount: number;
  groupCount: number;
  createdAt: string;
  updatedAt: string;
}

export type BlueprintSummary = Pick<
  BlueprintDocument,
  'id' | 'name' | 'description' | 'coverUrl' | 'sourceGroupLabel' | 'nodeCount' | 'groupCount'
> &
  Partial<Pick<BlueprintDocument, 'createdAt' | 'updatedAt'>>;

export type MediaType = 'images' | 'videos' | 'audios';

/**
 * The description of a media file, kept beside it as `<id>.json`. Only files with a description
 * appear in the media history. Each module that writes it adds the fields it knows.
 */
export interface LibrarySidecar extends StoredDocument {
  id: string;
  /** The name of the media file, which lies in the same folder. */
  filename: string;
  prompt: string;
  createdAt: string;
  type: MediaType;
  mimeType?: string;
  metadata?: StoredDocument;
  model?: string;
  /** The position among the results of one request. */
  index?: number;
  aspectRatio?: string;
  resolution?: string;
  providerTaskId?: string;
  providerTaskKind?: string;
  providerGeneration?: ProviderGeneration;
  /** The types of the media that it was made from. */
  inputTypes?: NodeType[];
  sourceUrl?: string;
  trimStart?: number;
  trimEnd?: number;
  sourceTimeSeconds?: number;
}

export interface AssetHistoryItem extends LibrarySidecar {
  url: string;
}

export interface AssetHistoryPage {
  assets: AssetHistoryItem[];
  total: number;
  hasMore: boolean;
}

export interface MediaSaveResult {
  success: true;
  id: string;
  filename: string;
  url: string;
}

export type AssetCategory = 'Character' | 'Background' | 'Product' | 'Style' | 'Sound';

/** A reusable character, background, product, style or sound, with up to four pictures. */
export interface LibraryAsset extends StoredDocument {
  id: string;
  name: string;
  category: AssetCategory;
  /** The address of the picture at `faceIndex`. */
  url: string;
  imageUrls: string[];
  faceIndex: number;
  type: string;
  prompt?: string;
  /** What to keep of the source picture, in the user's own words. */
  specifics?: string;
  styleId?: string;
  createdAt: string;
  updatedAt: string;
}

export interface TrimmedMedia {
  success: true;
  url: string;
  filename: string;
  /** The length in seconds. */
  duration: number;
}

/** A document attached to a project. It is stored as markdown. */
export interface StoredProjectDocument {
  name: string;
  relativePath: string;
}

export interface UploadedDocuments {
  success: boolean;
  canceled: boolean;
  documents: StoredProjectDocument[];
  media: { name: string; mediaType: string; url: string }[];
}

export interface FrozenFrame {
  success: true;
  resultUrl: string;
  /** The same address as `resultUrl`. */
  frameUrl: string;
  filename: string;
  createdAt: string;
  sourceUrl: string;
  sourceTimeSeconds: number;
}

/** The extensions of documents that the assistant can read, or says how to convert. */
export const DOCUMENT_EXTENSIONS = (
  '.md .doc .docx .docm .ppt .pps .pot .pptx .pptm .ppsx .ppsm ' +
  '.xls .xlsx .xlsm .xlsb .odt .ods .odp .rtf .epub .csv .pdf'
).split(' ');
