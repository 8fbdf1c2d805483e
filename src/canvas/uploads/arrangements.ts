import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { besideSource } from '../../document/node-factory.ts';
import { indexNodes } from '../../document/node-index.ts';
import { placeInRows } from '../../document/places/place-in-rows.ts';
import {
  placeAtPoint,
  placeInputs,
  placeNearby,
  stackNodes,
} from '../../document/places/place-nodes.ts';
import type { CanvasPoint } from '../../document/places/points.ts';
import { goOnInSight, othersThan, whatIsSeen } from '../view/put-on-canvas.ts';
import { arrangeInGrid } from './upload-grid.ts';

/** Places new nodes on the canvas. It is asked again when their sizes are known. */
export type Arrangement = (nodes: readonly WorkflowNode[]) => readonly WorkflowNode[];

/** One node stays where somebody has pointed. Several stand around that point, off all other cards. */
const putDown = (nodes: readonly WorkflowNode[], point: CanvasPoint) =>
  nodes.length === 1
    ? placeAtPoint(nodes, othersThan(nodes), point)
    : placeNearby(nodes, othersThan(nodes));

/** For what is dropped or pasted at a point. */
export function aroundPoint(point: CanvasPoint): Arrangement {
  const { visible } = whatIsSeen();
  return (nodes) => putDown(placeInRows(nodes, point, visible), point);
}

/** For what is chosen in a menu that was opened at a point. */
export const inGridAt =
  (point: CanvasPoint): Arrangement =>
  (nodes) =>
    putDown(arrangeInGrid(nodes, point), point);

/** For what nobody has chosen a place for. */
export function inRowsInSight(): Arrangement {
  const { middle, visible } = whatIsSeen();
  const place = goOnInSight();
  return (nodes) => place(placeInRows(nodes, middle, visible));
}

/** For the inputs of a card: in a column on its left. */
export const stackedBeside =
  (card: WorkflowNode): Arrangement =>
  (added) => {
    const x = Math.min(...added.map((node) => besideSource(node, card, 'left').x));
    const column = stackNodes(added, { x, y: card.y }, indexNodes(added));
    return placeInputs(card, column, othersThan(added));
  };
