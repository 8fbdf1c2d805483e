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
  const html = buildCanvasClipboardHtml(nodes.map(withShape), '');
  await askShell(window, 'write-clipboard', { html });
  const position = { x: 420, y: 340 };
  await window.getByTestId('canvas-background').click({ button: 'right', position });
  await window.getByTestId('context-menu-item-paste').click();
  await window.getByTestId('canvas-node').first().waitFor();
}

/** Otherwise the card would get the shape of its picture only once that is loaded, perhaps under a press. */
function withShape(node: WorkflowNode): WorkflowNode {
  const [, width, height] = /(\d+)x(\d+)\.\w+$/.exec(node.resultUrl ?? '') ?? [];
  return width ? { resultAspectRatio: `${width}/${height}`, ...node } : node;
}
