import { createSteps } from '../../shared/steps.ts';
import type { Canvas } from '../document/store.ts';
import { createOpenCanvas } from './open-canvas.ts';
import type { ProjectLibrary } from './project-library.ts';
import { createProjectStore } from './project-state.ts';
import { createSaveQueue } from './save-queue.ts';
import { createStoredProjects } from './stored-projects.ts';

export type ProjectParts = ReturnType<typeof createProjectParts>;

/** Everything that opening a project, leaving it and settling its conflicts have in common. */
export function createProjectParts(
  canvas: Canvas,
  library: ProjectLibrary,
  tell: (sentence: string) => void,
) {
  const store = createProjectStore();
  const opened = createOpenCanvas(canvas, library, store);
  return {
    canvas,
    library,
    tell,
    store,
    opened,
    saves: createSaveQueue(canvas, opened),
    projects: createStoredProjects(library, opened, store, tell),
    /** The requests to open something. Only the latest one replaces the canvas. */
    requests: createSteps(),
  };
}
