import type { KeptDraft } from '../../shared/draft.ts';
import type { WorkflowSaveResult, WorkflowSummary } from '../../shared/library-documents.ts';
import type { DraftFolder } from './draft-keeper.ts';

/** The functions of the library that projects need. */
export interface ProjectLibrary extends DraftFolder {
  /** The project that the account had open last. */
  getLastWorkflowId(accountId?: string): Promise<string | undefined>;
  setLastWorkflowId(workflowId: string, accountId?: string): unknown;
  clearLastWorkflowId(accountId?: string): unknown;
  save(project: Record<string, unknown>): Promise<WorkflowSaveResult>;
  load(workflowId: string): Promise<Record<string, unknown>>;
  /** Loads the queue of a project that is about to open. */
  loadQueue(workflowId: string): Promise<unknown>;
  loadPublic(workflowId: string): Promise<Record<string, unknown>>;
  recent(limit: number): Promise<WorkflowSummary[]>;
  remove(workflowId: string): Promise<unknown>;
  readDraft(workflowId: string): Promise<KeptDraft | undefined>;
  /** The drafts of canvases that were never saved, the latest first. */
  readUnsaved(): Promise<KeptDraft[]>;
}

export const isDamaged = (error: unknown) => (error as { code?: string }).code === 'DAMAGED_FILE';

/** Whether the library can't be read at the moment, although nothing is wrong with it. */
export const isAway = (error: unknown) =>
  ['BACKEND_UNREACHABLE', 'LIBRARY_BUSY'].includes((error as { code?: string }).code ?? '');

export const isMissing = (error: unknown) => (error as { code?: string }).code === 'NOT_FOUND';
