import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { buildCanvasClipboardHtml } from '../../src/canvas/clipboard/write-html.ts';
import { drawClips } from '../fixtures/draw-clips.ts';
import { drawPictures } from '../fixtures/draw-pictures.ts';
import type { Application, Profile } from './application.ts';
import { askShell } from './ask-shell.ts';

/** Pastes nodes with their media into the canvas, as if they were copied in another window. */
export async function pasteNodes(
  { application: { window }, profile }: { application: Application; profile: Profile },
  ...nodes: WorkflowNode[]
) {
  await drawPictures(profile.libraryDir, nodes);
  await drawClips(profile.libraryDir, nodes);
  await askShell(window, 'write-clipboard', { html: buildCanvasClipboardHtml(nodes, '') });
  const position = { x: 420, y: 340 };
  await window.getByTestId('canvas-background').click({ button: 'right', position });
  await window.getByTestId('context-menu-item-paste').click();
  await window.getByTestId('canvas-node').first().waitFor();
}
