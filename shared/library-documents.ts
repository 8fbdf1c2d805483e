import type { ProviderGeneration } from './workflow-node.ts';

/** The account that a project operation runs for. Access is decided by `id` alone. */
export interface ProjectAccount {
  id: string;
  email: string;
  displayName: string;
  photoURL: string;
}

/** An account that has used the library on this device. */
export interface RememberedAccount extends ProjectAccount {
  lastSeenAt: string;
}

/** A document as its file holds it: fields that this version does not know stay with it. */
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
  /** The file can't be read as a project. What the summary says of it may be old. */
  isDamaged?: true;
}

/** A project that is still to generate something, for which it has to be open. */
export interface WaitingQueue {
  workflowId: string;
  title?: string;
  count: number;
}

/** A group of nodes under a name, to be placed on any canvas again. */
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
 * The description beside a media file, `<id>.json`. Files without one are not in the media history.
 * Each writer adds what it knows about the file.
 */
export interface LibrarySidecar extends StoredDocument {
  id: string;
  /** Of the media file, in the same folder. */
  filename: string;
  prompt: string;
  createdAt: string;
  type: MediaType;
  mimeType?: string;
  metadata?: StoredDocument;
  model?: string;
  /** Position among the results of one request. */
  index?: number;
  aspectRatio?: string;
  resolution?: string;
  providerTaskId?: string;
  providerTaskKind?: string;
  providerGeneration?: ProviderGeneration;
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
  /** The picture at `faceIndex`. */
  url: string;
  imageUrls: string[];
  faceIndex: number;
  type: string;
  prompt?: string;
  /** What to keep of the source picture, in the user's words. */
  specifics?: string;
  styleId?: string;
  createdAt: string;
  updatedAt: string;
}

export interface TrimmedMedia {
  success: true;
  url: string;
  filename: string;
  /** In seconds. */
  duration: number;
}

/** A document that was attached to a project, which keeps it as markdown. */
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
  /** The same address. */
  frameUrl: string;
  filename: string;
  createdAt: string;
  sourceUrl: string;
  sourceTimeSeconds: number;
}
