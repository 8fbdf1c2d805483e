import type { Page } from 'playwright-core';
import type { Viewport, WorkflowNode } from '../../shared/workflow-node.ts';
import { drawClips } from '../fixtures/draw-clips.ts';
import { drawPictures } from '../fixtures/draw-pictures.ts';
import type { Profile } from './application.ts';
import { askShell } from './ask-shell.ts';

/** Saves a project with these nodes and their media, and opens it as a person does. */
export async function openProject(
  window: Page,
  { libraryDir }: Profile,
  {
    id,
    title,
    nodes,
    viewport = { x: 160, y: 160, zoom: 0.5 },
  }: { id?: string; title: string; nodes: readonly WorkflowNode[]; viewport?: Viewport },
) {
  await drawPictures(libraryDir, nodes);
  await drawClips(libraryDir, nodes);
  await askShell(window, 'save-workflow', { id, title, nodes: [...nodes], groups: [], viewport });
  await window.getByTestId('topbar-projects').click();
  await window.getByTestId('project-row').getByRole('button', { name: title }).first().click();
  // The project that was open before has cards, too.
  const shownTitle = window.getByTestId('topbar-title').getByText(title, { exact: true });
  await shownTitle.waitFor({ state: 'attached' });
  await window.getByTestId('canvas-node').first().waitFor();
}
