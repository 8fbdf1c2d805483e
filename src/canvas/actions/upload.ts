import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { connectNodes } from '../../document/changes/connecting.ts';
import type { CanvasChange } from '../../document/document.ts';
import { besideSource } from '../../document/node-factory.ts';
import { moveAllClear, moveClear } from '../../document/places/free-place.ts';
import { placeInRows } from '../../document/places/place-in-rows.ts';
import { type CanvasPoint, toCanvas } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { showNote } from '../../ui/alerts.tsx';
import { middleOfView, visibleBox } from '../surface/surface-element.ts';
import { type Arrangement, bringFiles, type Placing } from '../uploads/bring-media.ts';
import { inGrid } from '../uploads/upload-grid.ts';
import type { CanvasAction } from './action.ts';

/** Pictures, clips and sounds of this computer; from a node's left connector they become its inputs. */
export const upload: CanvasAction = {
  id: 'upload',
  label: 'Upload',
  run({ nodeIds, side, point }) {
    const place = toCanvas(point ?? middleOfView(), canvas.getState().viewport);
    const target = side === 'left' ? canvas.getNode(nodeIds[0] ?? '') : undefined;
    const besideOthers = () => (target ? besideTarget(target) : inMiddle(place));
    const arrange = point ? inGrid(place) : besideOthers();
    const add: Placing['add'] =
      target && ((added, nodes) => addInputs(added, target.id, arrange, nodes));
    chooseFiles((files) => bringFiles(files, { arrange, add }));
  },
};

function chooseFiles(take: (files: readonly File[]) => void) {
  const chooser = document.createElement('input');
  chooser.type = 'file';
  chooser.multiple = true;
  chooser.accept = 'image/*,video/*,audio/*';
  chooser.onchange = () => take([...(chooser.files ?? [])]);
  chooser.click();
}

/** Called by a key, they come to lie below whatever stands in the middle of the view. */
const inMiddle = (place: CanvasPoint): Arrangement => {
  const visible = visibleBox();
  return (added) => {
    const ids = new Set(added.map(({ id }) => id));
    const others = canvas.getState().nodes.filter(({ id }) => !ids.has(id));
    return [...moveAllClear(placeInRows(added, place, visible), others)];
  };
};

/** One below the other, where inputs stand. */
const besideTarget =
  (target: WorkflowNode): Arrangement =>
  (added) => {
    const { nodes } = canvas.getState();
    const placed: WorkflowNode[] = [];
    for (const node of added) {
      const beside = { ...node, ...besideSource(node, target, false) };
      placed.push(moveClear(beside, [...nodes, ...placed]));
    }
    return placed;
  };

/** Only those that the node takes: the others would stand there for no reason. */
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
    // Sounds have no place there.
    const isInHistory = others.every(({ type }) => type !== 'Audio');
    showNote(`This node can’t use ${names}.${isInHistory ? ' You find it in the history.' : ''}`);
  }
  if (taken.length === 0) return [];
  // They move up to where the others would have stood.
  const placed = arrange(taken).map((node) => moveClear(node, nodes));
  return [{ kind: 'add', nodes: placed }, ...connections];
}
