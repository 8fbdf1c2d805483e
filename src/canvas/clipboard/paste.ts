import { canRunNode, isImportedNode, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { remapPastedNodes } from '../../document/files/pasted-nodes.ts';
import { centreNodesOn, placeAtPoint } from '../../document/places/place-nodes.ts';
import type { CanvasPoint } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { createNodeForText } from '../../links/index.ts';
import { showNote, showOutcome } from '../../ui/alerts.tsx';
import { speak } from '../../ui/spoken-news.tsx';
import { addFiles } from '../uploads/add-media.ts';
import { aroundPoint, stackedBeside } from '../uploads/arrangements.ts';
import { putOnCanvas } from '../view/put-on-canvas.ts';
import { pastePoint } from './paste-target.ts';
import { readPasted } from './read-pasted.ts';

/** Up to so many nodes are pasted before the next key press. */
const AT_ONCE = 100;

/**
 * Turns the clipboard's content into nodes. While somebody writes at a card, the pointer points at nothing, so they
 * stand beside that card. Answers whether there was any content that can be used.
 */
export async function handleCanvasPaste(
  event?: ClipboardEvent,
  writtenCard?: WorkflowNode,
): Promise<boolean> {
  const { openings } = canvas.getState();
  const point = pastePoint();
  const arrange = writtenCard ? stackedBeside(writtenCard) : aroundPoint(point);

  const pasted = await readPasted(event);
  if (pasted.kind === 'nothing') {
    showNote(pasted.reason);
    return false;
  }
  if (pasted.kind === 'nodes' && pasted.nodes.length > AT_ONCE) {
    // Reading and placing them take long, so the window can answer in between. A key that is pressed
    // meanwhile must not reach the originals.
    canvas.select([]);
    await new Promise((done) => setTimeout(done));
  }
  // Another project may have been opened since the paste.
  if (canvas.getState().openings !== openings) return true;
  if (pasted.kind === 'nodes') {
    const copies = remapPastedNodes(pasted.nodes);
    add(writtenCard ? arrange(copies) : pasteAt(point, copies));
    if (leavesInputsBehind(pasted.nodes)) {
      showNote('Inputs from other cards weren’t copied. “Duplicate Node” keeps them.');
    }
  } else if (pasted.kind === 'text') add(arrange([createNodeForText(pasted.text)]));
  else await showOutcome(addFiles(pasted.files, { arrange, isSelected: true }));
  return true;
}

/**
 * Whether copied nodes would be generated without their inputs, which are on this canvas and weren't copied with
 * them. Other projects don't have these. Edited pictures and written texts need theirs no more.
 */
function leavesInputsBehind(nodes: readonly WorkflowNode[]) {
  const copied = new Set(nodes.map(({ id }) => id));
  return nodes
    .filter((node) => canRunNode(node) && !isImportedNode(node))
    .some(({ parentIds }) => parentIds.some((id) => !copied.has(id) && canvas.getNode(id)));
}

/** Several copied nodes keep their places to each other. */
const pasteAt = (point: CanvasPoint, nodes: readonly WorkflowNode[]) =>
  placeAtPoint(centreNodesOn(nodes, point), canvas.getState().nodes, point);

function add(nodes: readonly WorkflowNode[]) {
  putOnCanvas({ kind: 'add', nodes });
  speak('Pasted');
}
