/*
 * Creates the window's one project from the canvas, the shell's library and the alerts, and offers
 * its state as a hook.
 */
import { useStore } from 'zustand';
import { forgetWithAccount } from '../backend/kept-for-account.ts';
import { canvas } from '../document/store.ts';
import { showAlert } from '../ui/alerts.tsx';
import { createProject } from './project.ts';
import type { ProjectState } from './project-state.ts';
import { shellLibrary } from './shell-library.ts';

/** The project that is open in this window. */
export const project = createProject(canvas, shellLibrary, showAlert);
// Runs when the account's data are forgotten, and leaves the project without an account.
forgetWithAccount(() => void project.switchAccount(undefined));

export const { ensureWorkflowSaved } = project;

export const useProject = <Selected>(select: (state: ProjectState) => Selected) =>
  useStore(project.store, select);
