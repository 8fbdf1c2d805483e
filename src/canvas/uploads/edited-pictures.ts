/*
 * Hands out the picture of a card for editing and brings the edited pictures back to the canvas.
 * The value of openings travels with the picture, and is compared after the saving to notice that
 * another project was opened. All pictures are saved before the canvas is touched, so a failed one
 * changes nothing there. Overwriting falls back to a new node if the card no longer fits the
 * picture that was edited.
 */
import { isNodeAtWork, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { watchAccount } from '../../backend/kept-for-account.ts';
import { overwritePicture } from '../../document/changes/overwrite-picture.ts';
import { indexNodes } from '../../document/node-index.ts';
import { getNodeBox, getNodeWidth } from '../../document/places/node-size.ts';
import { placeMadeFrom } from '../../document/places/place-nodes.ts';
import { findPicture } from '../../document/results/node-media.ts';
import { shownPicture } from '../../document/results/shown-picture.ts';
import { canvas } from '../../document/store.ts';
import { saveImageDataUrlAsNode } from '../../generation/uploaded-nodes.ts';
import { showNote } from '../../ui/alerts.tsx';
import type { EditedPicture } from '../../ui/open-view.ts';
import { putOnCanvas, whatIsSeen } from '../view/put-on-canvas.ts';

/**
 * Undefined for a missing node, for one that is no image, and for an image node that shows no
 * picture.
 */
export function pictureToEdit(nodeId: string): EditedPicture | undefined {
  const node = canvas.getNode(nodeId);
  const imageUrl = node?.type === 'Image' ? shownPicture(node)?.url : undefined;
  const { openings } = canvas.getState();
  return node && imageUrl ? { node, imageUrl, openings } : undefined;
}

interface Edit {
  /** The edited pictures: one for each crop. */
  dataUrls: readonly string[];
  title: string;
  mode: 'new-node' | 'overwrite';
}

type SavedNode = WorkflowNode & { resultUrl: string };

const SPACE_BESIDE_SOURCE = 140;
const SPACE_BETWEEN = 24;

const PROJECT_LEFT = 'Another project is open by now. You find the edited picture in the history.';

/**
 * Saves edited pictures to the canvas: in place of the original, or as new nodes beside it. Returns the id
 * of the first new node.
 */
export async function saveEditedImage(
  { node: source, imageUrl, openings }: EditedPicture,
  { dataUrls, title: givenTitle, mode }: Edit,
) {
  if (dataUrls.length === 0) throw new Error('No edited image was provided.');
  if (mode === 'overwrite' && dataUrls.length > 1) {
    throw new Error('Overwrite is unavailable when saving multiple crops.');
  }
  // Has to start before the first await, so that it covers the whole time of the saving.
  const isSameAccount = watchAccount();
  // The first text that isn't empty wins: a given title of blanks on a source titled "Lake" gives
  // "Lake".
  const title = givenTitle.trim() || source.title || source.prompt || 'Edited Image';
  const prompt = source.prompt.trim() ? source.prompt : title;
  const pictures: SavedNode[] = [];
  // The pictures are saved one after the other, which keeps their order for the row and lets the
  // error name the crop: index 1 is crop 2.
  for (const [index, dataUrl] of dataUrls.entries()) {
    const { x, y } = source;
    // The position of the source is provisional here, as place() sets the final one.
    const { resultUrl, ...node } = await saveImageDataUrlAsNode({ dataUrl, prompt, x, y });
    if (!resultUrl) {
      const name = mode === 'overwrite' ? 'Edited image' : `Edited crop ${index + 1}`;
      throw new Error(`${name} did not return a persisted URL.`);
    }
    pictures.push({ ...node, resultUrl, title, isEditedAsset: true });
  }
  // The source belongs to a project that is no longer open, so nothing may be added or patched.
  // The caller gets no id.
  if (canvas.getState().openings !== openings) {
    if (isSameAccount()) showNote(PROJECT_LEFT);
    return;
  }
  if (mode === 'overwrite' && pictures[0]) return overwrite(source, imageUrl, pictures[0]);
  return place(source, pictures);
}

function overwrite(source: WorkflowNode, imageUrl: string, picture: SavedNode) {
  const { id } = source;
  // Read anew, because source is the node as it was when the editing began.
  const node = canvas.getNode(id);
  const nodes = canvas.getNodeIndex();
  // While the node is generating, its new result would replace the edited picture.
  if (!node || isNodeAtWork(node) || !findPicture(node, imageUrl)) {
    showNote('The picture has changed meanwhile. The edited one is a new node.');
    return place(source, [picture]);
  }
  // The title comes last so that it wins over one in the patch. Everything goes into one edit,
  // which one undo takes back.
  const patch = { ...overwritePicture(node, imageUrl, picture, nodes), title: picture.title };
  canvas.edit({ kind: 'patch', id, patch });
}

/** Places new nodes in a row beside their original, after those that were made from it before. */
function place(source: WorkflowNode, pictures: readonly SavedNode[]) {
  const { nodes } = canvas.getState();
  const index = indexNodes(nodes);
  // If the source was deleted, its old state still tells where the row belongs, but it is no
  // longer named as a parent.
  const beside = index.get(source.id) ?? source;
  const parentIds = index.has(source.id) ? [source.id] : [];
  // With a right edge at 400, the first card starts at 540. If that one is 300 wide, the next
  // starts at 864.
  let left = getNodeBox(beside, index).right + SPACE_BESIDE_SOURCE;
  const row = pictures.map((picture) => {
    const node = { ...picture, x: left, y: beside.y, parentIds };
    left += getNodeWidth(node, beside) + SPACE_BETWEEN;
    return node;
  });
  putOnCanvas({ kind: 'add', nodes: placeMadeFrom(beside, row, nodes, whatIsSeen().visible) });
  return row[0]?.id;
}
