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
}
