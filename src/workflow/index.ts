import { useStore } from 'zustand';
import { callShell } from '../backend/shell.ts';
import { canvas } from '../canvas/store.ts';
import { recallQueue } from '../queue/kept-queues.ts';
import { showAlert } from '../ui/alerts.tsx';
import { createProject, type ProjectState } from './project.ts';

/** The project of this window's canvas. */
export const project = createProject(
  canvas,
  {
    save: (workflow) => callShell('save-workflow', workflow),
    async load(workflowId) {
      const [workflow] = await Promise.all([
        callShell('get-workflow', { workflowId }),
        recallQueue(workflowId),
      ]);
      return workflow;
    },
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
