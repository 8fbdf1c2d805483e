import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { connectNodes } from '../../document/changes/connecting.ts';
import type { CanvasChange } from '../../document/document.ts';
import { createBlankNode } from '../../document/node-factory.ts';
import { placeNearby } from '../../document/places/place-nodes.ts';
import { toCanvas } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { showNote, showOutcome } from '../../ui/alerts.tsx';
import { type AddOptions, addFiles } from '../uploads/add-media.ts';
import {
  type Arrangement,
  inGridAt,
  inRowsInSight,
  stackedBeside,
} from '../uploads/arrangements.ts';
import type { CanvasAction } from './action.ts';

/** Uploads pictures, clips and sounds. Called from a node's left connector, they become its inputs. */
export const upload: CanvasAction = {
  id: 'upload',
  label: 'Upload',
  isAvailable: ({ nodeIds: [id = ''], side }) => side !== 'left' || takesMedia(id),
  run({ nodeIds, side, point }) {
    const target = side === 'left' ? canvas.getNode(nodeIds[0] ?? '') : undefined;
    const besideOthers = () => (target ? stackedBeside(target) : inRowsInSight());
    const arrange = point ? inGridAt(toCanvas(point, canvas.getState().viewport)) : besideOthers();
    const connect: AddOptions['addInputs'] =
      target && ((added, nodes) => addInputs(added, target.id, arrange, nodes));
    chooseFiles((files) => showOutcome(addFiles(files, { arrange, addInputs: connect })));
  },
};

/** Whether the node can have a picture, a clip or a sound as input. */
function takesMedia(id: string) {
  const { nodes } = canvas.getState();
  return (['Image', 'Video', 'Audio'] as const).some((type) => {
    const medium = createBlankNode(type, 0, 0);
    return connectNodes([medium.id], id, [...nodes, medium]).length > 0;
  });
}

function chooseFiles(take: (files: readonly File[]) => void) {
  const chooser = document.createElement('input');
  chooser.type = 'file';
  chooser.multiple = true;
  chooser.accept = 'image/*,video/*,audio/*';
  chooser.onchange = () => take([...(chooser.files ?? [])]);
  chooser.click();
}

/** Adds only the files that the node accepts as inputs; a note names the others. */
function addInputs(
  added: readonly WorkflowNode[],
  targetId: string,
  arrange: Arrangement,
  nodes: readonly WorkflowNode[],
): readonly CanvasChange[] {
  const connections = connectNodes(
    added.map(({ id }) => id),
    targetId,
    [...nodes, ...added],
  );
  const [change] = connections;
  const inputs =
    change?.kind === 'patch' && 'parentIds' in change.patch ? change.patch.parentIds : [];
  const taken = added.filter(({ id }) => inputs?.includes(id));
  const others = added.filter((node) => !taken.includes(node));
  if (others.length > 0) {
    const names = others.map(({ title, prompt }) => title || prompt).join(', ');
    // The history panel lists no sounds.
    const isInHistory = others.every(({ type }) => type !== 'Audio');
    showNote(`This node can't use ${names}.${isInHistory ? ' You find it in the history.' : ''}`);
  }
  if (taken.length === 0) return [];
  // The accepted files close the gaps that the others have left.
  return [{ kind: 'add', nodes: placeNearby(arrange(taken), nodes) }, ...connections];
}
