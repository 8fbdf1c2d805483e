import { useStore } from 'zustand';
import { callShell } from '../backend/shell.ts';
import { canvas } from '../canvas/store.ts';
import { showAlert } from '../ui/alerts.tsx';
import { createProject, type ProjectState } from './project.ts';

/** The project of this window's canvas. */
export const project = createProject(
  canvas,
  {
    save: (workflow) => callShell('save-workflow', workflow),
    load: (workflowId) => callShell('get-workflow', { workflowId }),
    loadPublic: (workflowId) => callShell('get-public-workflow', { workflowId }),
    recent: (limit) => callShell('recent-workflows', { limit }),
    remove: (workflowId) => callShell('delete-workflow', { workflowId }),
    appendDraft: (workflowId, version, draft) =>
      callShell('append-draft', { workflowId, version, draft: draft as Record<string, unknown> }),
    readDraft: (workflowId) => callShell('read-draft', { workflowId }),
    discardDraft: (workflowId) => callShell('discard-draft', { workflowId }),
  },
  showAlert,
);

export const { ensureWorkflowSaved } = project;

export const useProject = <Selected>(select: (state: ProjectState) => Selected) =>
  useStore(project.store, select);
