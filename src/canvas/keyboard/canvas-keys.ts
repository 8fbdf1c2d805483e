import type { KeyboardEvent } from 'react';
import { clamp } from '../../../shared/clamp.ts';
import { indexNodes } from '../../document/node-index.ts';
import {
  LEAST_ZOOM,
  MOST_ZOOM,
  panViewport,
  zoomViewport,
} from '../../document/places/viewport.ts';
import { canvas, isOnlySelected } from '../../document/store.ts';
import { ARROWS, type Direction, stepOf } from '../../ui/arrow-keys.ts';
import { speak } from '../../ui/spoken-news.tsx';
import { writeContent } from '../actions/write-content.ts';
import { openMenu } from '../activity/menu-store.ts';
import {
  cardIdOf,
  cardOf,
  focusCard,
  focusedCardId,
  goToNode,
  showFocus,
} from '../focus/card-focus.ts';
import { lastCardId, nodeToReturnTo, noteTabbedOut } from '../focus/last-card.ts';
import { writeOn } from '../focus/prompt-cursor.ts';
import { nodeTowards, readingOrder } from '../focus/reading-order.ts';
import { tabStopsIn } from '../focus/tab-stops.ts';
import { setViewportWithResistance, surfaceSize } from '../surface/surface-element.ts';
import { revealNodes } from '../view/focus.ts';

/** The arrow keys move the view by this many times the distance that they move nodes. */
const PAN_FACTOR = 6;
const ZOOM_STEP = 1.25;

/**
 * The canvas by keyboard. Tab goes from card to card, Enter into a card. The arrow keys move the
 * selected nodes, or else the view; with Ctrl or Command they go to the next card in that direction.
 */
export function handleCanvasKey(event: KeyboardEvent<HTMLElement>) {
  if (event.defaultPrevented || event.altKey) return;
  const isTaken = event.key === 'Tab' ? handleTab(event) : handleOnCard(event);
  if (isTaken) event.preventDefault();
}

/** The elements whose controls Tab visits: a card, and the frame around several nodes. */
const CONTROLS = '[data-testid="canvas-node"], [data-testid="selection-bounding-box"]';

function handleTab({ target, currentTarget: surface, shiftKey }: KeyboardEvent<HTMLElement>) {
  const controls = (target as Element).closest(CONTROLS);
  if (controls && controls !== target) {
    // From one control to the next, the browser's own Tab is right.
    if (tabStopsIn(controls).at(shiftKey ? 0 : -1) !== target) return false;
    const id = cardIdOf(target) ?? canvas.getState().selectedNodeIds.at(-1);
    if (!id) return false;
    if (shiftKey) focusCard(id);
    else goOn(surface, id, 1);
    return true;
  }
  const id = focusedCardId();
  if (id) goOn(surface, id, shiftKey ? -1 : 1);
  else {
    const [first] = readingOrder(canvas.getState().nodes);
    if (shiftKey && lastCardId() === first) noteTabbedOut();
    const next = shiftKey ? undefined : nodeToReturnTo();
    if (!next) return false;
    goToNode(next);
  }
  return true;
}

/**
 * Goes to the next or previous card, and to a group as a whole before its first card. Before the first
 * card is the canvas itself; after the last one, Tab leaves the canvas.
 */
function goOn(surface: HTMLElement, id: string, step: -1 | 1) {
  const { nodes, selectedNodeIds } = canvas.getState();
  const group = groupBeginningWith(id);
  if (group.length > 0) {
    const isAtGroup =
      group.length === selectedNodeIds.length &&
      group.every((one) => selectedNodeIds.includes(one));
    if (step > 0 && isAtGroup) return goToNode(id);
    if (step < 0 && !isAtGroup) return goToNode(id, group);
  }
  const order = readingOrder(nodes);
  const next = order[order.indexOf(id) + step];
  if (next) return goToNode(next, step > 0 ? groupBeginningWith(next) : []);
  if (step < 0) return canvas.select([]);
  noteTabbedOut();
  tabStopsIn(document.body)
    .find((stop) => surface.compareDocumentPosition(stop) === Node.DOCUMENT_POSITION_FOLLOWING)
    ?.focus();
}

/** The nodes of the group whose first card this is. */
function groupBeginningWith(id: string) {
  const { nodes, groups } = canvas.getState();
  const group = groups.find(({ nodeIds }) => nodeIds.includes(id));
  const isFirst = readingOrder(nodes).find((other) => group?.nodeIds.includes(other)) === id;
  return group && isFirst ? group.nodeIds : [];
}

function handleOnCard(event: KeyboardEvent<HTMLElement>) {
  const { key, target, currentTarget, shiftKey } = event;
  const id = focusedCardId();
  if (!id && target !== currentTarget) return false;
  const arrow = ARROWS[key];
  const isModified = event.ctrlKey || event.metaKey;
  if (arrow && isModified) return goTowards(arrow, id, shiftKey);
  if (isModified) return false;
  // An accent key, which waits for its letter, is called "Dead".
  const isLetter = key.length === 1 || key === 'Dead';
  // The field that opens receives this key press, so that no letter is lost.
  if (id && isLetter && (writeText(id, event) || beginPrompt(id, key))) return false;
  if (arrow) move(arrow, id, event);
  else if (key === '+' || key === '=') zoom(ZOOM_STEP);
  else if (key === '-') zoom(1 / ZOOM_STEP);
  else if (key === 'Enter' && !event.repeat) enter(id);
  else if (key === ' ' && shiftKey && id) toggle(id);
  else return false;
  return true;
}

/**
 * Whoever types at a selected text node writes: in the field that opens, or at the end of what is there.
 * Answers whether the key is for the text.
 */
function writeText(id: string, { key, shiftKey }: KeyboardEvent) {
  const node = canvas.getNode(id);
  if (node?.type !== 'Text' || !isOnlySelected(canvas.getState(), id)) return false;
  const field = cardOf(id)?.querySelector('textarea');
  // With Shift, Space takes the node out of the selection.
  const isForCanvas = key === ' ' && (shiftKey || !field?.value);
  if (isForCanvas || node.status === 'loading') return false;
  if (field) writeOn(field);
  else writeContent.run({ nodeIds: [id] });
  return true;
}

/** Whoever types at a selected card means the prompt that waits below it. One that is written stays as it is. */
function beginPrompt(id: string, key: string) {
  const field = cardOf(id)?.querySelector<HTMLTextAreaElement>('[data-testid="node-prompt-input"]');
  if (!field || field.value || !/[\p{L}\p{N}]/u.test(key)) return false;
  writeOn(field);
  return true;
}

function goTowards(direction: Direction, id: string | undefined, isAdded: boolean) {
  showFocus();
  const { nodes, selectedNodeIds } = canvas.getState();
  const next = id ? nodeTowards(direction, id, nodes, indexNodes(nodes)) : nodeToReturnTo();
  if (next) goToNode(next, isAdded ? selectedNodeIds : []);
  return true;
}

function move({ x, y }: Direction, focused: string | undefined, event: KeyboardEvent) {
  const { selectedNodeIds: ids, viewport } = canvas.getState();
  const step = stepOf(event);
  if (ids.length === 0) {
    const distance = -step * PAN_FACTOR;
    return setViewportWithResistance((view) => panViewport(view, x * distance, y * distance));
  }
  const distance = step / viewport.zoom;
  // Several presses in a row are one undo step.
  const mark = `move-keys:${ids.join()}`;
  canvas.edit({ kind: 'move', ids, dx: x * distance, dy: y * distance }, mark);
  const node = focused && canvas.getNode(focused);
  if (node) revealNodes([node]);
  if (!event.repeat) speak(`Moved ${x ? (x > 0 ? 'right' : 'left') : y > 0 ? 'down' : 'up'}`);
}

function zoom(factor: number) {
  const { width, height } = surfaceSize();
  setViewportWithResistance((view) =>
    zoomViewport(view, clamp(view.zoom * factor, LEAST_ZOOM, MOST_ZOOM), {
      x: width / 2,
      y: height / 2,
    }),
  );
}

/** Adds the node to the selection or removes it, as a click with Shift does. */
function toggle(id: string) {
  const { selectedNodeIds } = canvas.getState();
  const others = selectedNodeIds.filter((other) => other !== id);
  canvas.select(others.length < selectedNodeIds.length ? others : [...others, id]);
}

/**
 * Goes into the text of a card, or to its first control. On the empty canvas it opens the menu for
 * adding nodes.
 */
function enter(id: string | undefined) {
  showFocus();
  if (!id) return openMenu({ kind: 'add-nodes' });
  const controls =
    document.querySelector('[data-testid="selection-bounding-box"][data-active]') ??
    document.activeElement;
  if (!controls) return;
  const stops = tabStopsIn(controls);
  const text = stops.find((stop) => stop.matches('textarea, input[type="url"]'));
  (text ?? stops.find((stop) => stop.closest('[data-card-body]')) ?? stops[0])?.focus();
}
