import { canvas, isNodeSelected } from '../../document/store.ts';
import { isBystander, isCanvasCovered, isTextEntryTarget } from '../../ui/key-target.ts';
import { useGestures } from '../gestures/gesture-store.ts';
import { revealNodes } from '../view/focus.ts';
import { lastCardId, nodeToReturnTo, noteCard, startAnewAt } from './last-card.ts';
import { isTabStop } from './tab-stops.ts';

/** The cards that are drawn, by the ids of their nodes. */
const cards = new Map<string, HTMLElement>();
let surface: HTMLElement | undefined;
/** Its card has yet to be drawn, and takes the focus then. */
let awaited: string | undefined;
/** Nothing since the pointer was last pressed. */
let lastKey: string | undefined;
/** What had the focus when the window was left, and gets it back. */
let left: Element | null = null;

/** Whether a key was the last thing that was pressed. */
export const isLedByKeys = () => lastKey !== undefined;

/** Draws a ring around whatever has the focus on the canvas. A pointer shows by itself where one is. */
export const showFocus = () => surface?.setAttribute('data-led-by-keys', '');

/** Notes the card of a node for as long as it is drawn. */
export function registerCard(id: string, card: HTMLElement) {
  cards.set(id, card);
  if (awaited === id && document.activeElement === surface) focusCard(id);
  return () => {
    if (cards.get(id) === card) cards.delete(id);
  };
}

export const cardIdOf = (target: EventTarget | null) =>
  target instanceof Element
    ? target.closest<HTMLElement>('[data-testid="canvas-node"]')?.dataset.nodeId
    : undefined;

/** The node at which the keys are: its card has the focus, or will have it. */
export function focusedCardId() {
  const { activeElement } = document;
  if (activeElement === surface) return awaited;
  const id = cardIdOf(activeElement);
  return id && cards.get(id) === activeElement ? id : undefined;
}

function focusCanvas() {
  awaited = undefined;
  surface?.focus({ preventScroll: true });
}

export function focusCard(id: string) {
  const card = cards.get(id);
  noteCard(id);
  // Until it is there, its keys go to the canvas.
  (card ?? surface)?.focus({ preventScroll: true });
  awaited = card ? undefined : id;
}

/** Whoever chose something by keys in a panel goes on with what came of it. */
export function goOnWith(id: string) {
  if (isLedByKeys()) focusCard(id);
}

/** Takes the keys to a node, which is selected and comes into sight. */
export function goToNode(id: string, others: readonly string[] = []) {
  const node = canvas.getNode(id);
  if (!node) return;
  canvas.select([...others.filter((other) => other !== id), id]);
  revealNodes([node]);
  focusCard(id);
}

/**
 * Whoever works with the keys always has a place on the canvas: the focus follows the selection, and
 * when the element that has it goes away, its card takes it, or else the canvas.
 */
export function keepFocus(element: HTMLElement) {
  surface = element;
  const listening = new AbortController();
  const { signal } = listening;
  const onKey = ({ key }: KeyboardEvent) => {
    lastKey = key;
    left = null;
    if (key === 'Tab') showFocus();
  };
  const onPress = () => {
    lastKey = undefined;
    element.removeAttribute('data-led-by-keys');
  };
  const onLeave = () => {
    left = document.activeElement;
  };
  const onLoss = ({ target, relatedTarget }: FocusEvent) => {
    if (relatedTarget) return;
    queueMicrotask(() => {
      // From the end of the page Tab goes on by itself.
      if (lastKey !== 'Tab' || !isTabStop(target as HTMLElement)) settle();
    });
  };
  window.addEventListener('keydown', onKey, { capture: true, signal });
  window.addEventListener('pointerdown', onPress, { capture: true, signal });
  window.addEventListener('blur', onLeave, { signal });
  document.addEventListener('focusout', onLoss, { signal });
  element.addEventListener('focusin', follow, { signal });
  const unsubscribe = canvas.subscribe(({ openings, selectedNodeIds, viewport }, before) => {
    if (openings !== before.openings) {
      noteCard(undefined);
      awaited = undefined;
      // Whatever opened it has done its work.
      setTimeout(goOnHere);
    }
    if (viewport.zoom !== before.viewport.zoom) measureRing();
    if (selectedNodeIds !== before.selectedNodeIds) queueMicrotask(settle);
  });
  settle();
  return () => {
    listening.abort();
    unsubscribe();
    surface = undefined;
  };
}

function goOnHere() {
  // On a large canvas the first keys may be faster.
  if (focusedCardId() || isBystander(document.activeElement)) return;
  if (!isCanvasCovered() && !isTextEntryTarget(document.activeElement)) focusCanvas();
}

/** From far away a ring as thin as the card's own lines would be lost. */
function measureRing() {
  const pixel = `${1 / canvas.getState().viewport.zoom}px`;
  cards.get(lastCardId() ?? '')?.style.setProperty('--screen-pixel', pixel);
}

/** The selection follows the keys. */
function follow({ target, relatedTarget }: FocusEvent) {
  const id = cardIdOf(target);
  const isArriving =
    lastKey === 'Tab' && target !== left && !surface?.contains(relatedTarget as Node | null);
  if (isArriving) startAnewAt(id ? 'last' : 'first');
  if (!id) return;
  if (isArriving) return goToNode(nodeToReturnTo() ?? id);
  noteCard(id);
  measureRing();
  const isChosen = isNodeSelected(canvas.getState(), id) || useGestures.getState().connection;
  if (isLedByKeys() && !isChosen) canvas.select([id]);
}

/** The focus follows the selection, unless it is somewhere else on purpose. */
function settle() {
  const { connection, selectionBox } = useGestures.getState();
  if (!surface || connection || selectionBox || isCanvasCovered()) return;
  const { activeElement } = document;
  const isLost = !activeElement || activeElement === document.body;
  if (!isLost && (!surface.contains(activeElement) || isTextEntryTarget(activeElement))) return;
  const state = canvas.getState();
  const id = cardIdOf(activeElement);
  if (id ? isNodeSelected(state, id) : !isLost && activeElement !== surface) return;
  const { selectedNodeIds } = state;
  const next = selectedNodeIds.find((selected) => selected === lastCardId()) ?? selectedNodeIds[0];
  if (next) focusCard(next);
  else focusCanvas();
}
