import { countWithNoun } from '../../../shared/count.ts';
import { indexNodes } from '../../document/node-index.ts';
import { getCommonGroup } from '../../document/places/groups.ts';
import { canvas, isNodeSelected } from '../../document/store.ts';
import { isBystander, isCanvasCovered, isTextEntryTarget } from '../../ui/key-target.ts';
import { speak } from '../../ui/spoken-news.tsx';
import { useGestures } from '../activity/gesture-store.ts';
import { revealControl, revealNodes } from '../view/focus.ts';
import { lastCardId, nodeToReturnTo, rememberCard, restartTabOrderAt } from './last-card.ts';
import { focusPrompt } from './prompt-cursor.ts';
import { isTabStop } from './tab-stops.ts';

/** The elements of the drawn cards, by node id. */
const cards = new Map<string, HTMLElement>();
let surface: HTMLElement | undefined;
/** The node that will get the focus as soon as its card is drawn. */
let awaitedCardId: string | undefined;
/** The node that the last key has led to. */
let reachedCardId: string | undefined;
/** The last pressed key; undefined after a press of the pointer. */
let lastKey: string | undefined;
/**
 * The element that had the focus when the person left the window. The browser focuses it again on
 * return.
 */
let focusedBeforeLeaving: Element | null = null;

/** Whether the person is using the keyboard: the last press was a key and not the pointer. */
export const isLedByKeys = () => lastKey !== undefined;

/** Shows a ring around the focused element. It is shown only to people who use the keyboard. */
export const showFocus = () => surface?.setAttribute('data-led-by-keys', '');

/** Registers a card's element for as long as it is drawn. */
export function registerCard(id: string, card: HTMLElement) {
  cards.set(id, card);
  if (awaitedCardId === id && document.activeElement === surface) focusCard(id);
  return () => {
    if (cards.get(id) === card) cards.delete(id);
  };
}

/** The element of a node's card, if it is drawn. */
export const cardOf = (id: string) => cards.get(id);

export const cardIdOf = (target: EventTarget | null) =>
  target instanceof Element
    ? target.closest<HTMLElement>('[data-testid="canvas-node"]')?.dataset.nodeId
    : undefined;

/** The node whose card has the focus, or will get it once it is drawn. */
export function focusedCardId() {
  const { activeElement } = document;
  if (activeElement === surface) return awaitedCardId;
  const id = cardIdOf(activeElement);
  return id && cards.get(id) === activeElement ? id : undefined;
}

/** The places whose controls keep the keys to themselves: the panels of cards, and those beside the canvas. */
export const KEY_PLACES = '[data-testid="node-controls"], [data-owns-keys]';

/**
 * Whether the keys are for the canvas and its selected cards. They are not while the focus is in a text or in
 * a panel, nor while something lies over the canvas, such as a menu or a dialog.
 */
export function hasCanvasKeys() {
  const { activeElement } = document;
  return (
    !isCanvasCovered() && !isTextEntryTarget(activeElement) && !activeElement?.closest(KEY_PLACES)
  );
}

/** Whether the last key has led to this card, which may be drawn only now. */
export const isReachedByKey = (id: string) => reachedCardId === id;

function focusCanvas() {
  awaitedCardId = undefined;
  surface?.focus({ preventScroll: true });
}

export function focusCard(id: string) {
  const card = cards.get(id);
  rememberCard(id);
  // Until the card is drawn, the canvas has the focus and handles the keys.
  (card ?? surface)?.focus({ preventScroll: true });
  awaitedCardId = card ? undefined : id;
}

/** Gives the keys to the selected card that had them last, or else to the canvas. */
function focusSelection() {
  const { selectedNodeIds } = canvas.getState();
  const next = selectedNodeIds.find((id) => id === lastCardId()) ?? selectedNodeIds[0];
  if (next) focusCard(next);
  else focusCanvas();
}

/** Whatever is pressed on the canvas gets the keys. */
export function giveKeysTo(pressed: Element) {
  const id = cardIdOf(pressed);
  if (id) focusCard(id);
  else focusSelection();
  unmarkWords();
}

/** Words that are marked elsewhere would be copied in place of the selected cards. */
const unmarkWords = () => document.getSelection()?.removeAllRanges();

/** After a choice by keyboard in a panel, the focus goes to the node that came of it. */
export function continueByKeysAt(id: string) {
  if (!isLedByKeys()) return;
  showFocus();
  focusCard(id);
}

/** Selects a node, moves it into view and focuses its card. */
export function goToNode(id: string, others: readonly string[] = []) {
  const node = canvas.getNode(id);
  if (!node) return;
  reachedCardId = id;
  canvas.select([...others.filter((other) => other !== id), id]);
  revealNodes([node]);
  focusCard(id);
}

/** Told when the canvas gets the focus for the first time. */
const KEYS =
  'Enter adds a node. Tab goes from node to node, Control or Command with an arrow key to the one on that side. With Shift as well, the others stay selected.';

/**
 * Keeps the keyboard focus on the canvas. The focus follows the selection; when the focused element is
 * removed, its card gets the focus, or else the canvas.
 */
export function keepFocus(element: HTMLElement) {
  surface = element;
  const listening = new AbortController();
  const { signal } = listening;
  const onKey = ({ key, target }: KeyboardEvent) => {
    lastKey = key;
    reachedCardId = undefined;
    focusedBeforeLeaving = null;
    const isChoice = key === 'Enter' && (target as Element).closest('[role="menu"]');
    if (key === 'Tab' || isChoice) showFocus();
  };
  const onPress = () => {
    lastKey = undefined;
    reachedCardId = undefined;
    element.removeAttribute('data-led-by-keys');
  };
  // The browser's player keeps a press on its controls to itself. Only the focus that it gets tells of that.
  const onFocus = ({ target }: FocusEvent) => {
    if ((target as Element).matches(':is(video, audio):active')) onPress();
  };
  const onLeave = () => {
    focusedBeforeLeaving = document.activeElement;
  };
  const onLoss = ({ target, relatedTarget }: FocusEvent) => {
    if (relatedTarget) return;
    const card = !isLedByKeys() && cards.get(cardIdOf(target) ?? '');
    queueMicrotask(() => {
      // A pressed button that has gone leaves the person in the panel of its card.
      if (card && card !== target && document.activeElement === document.body) focusPrompt(card);
      // After the last element of the page, Tab goes to the browser's own controls.
      if (lastKey !== 'Tab' || !isTabStop(target as HTMLElement)) settle();
    });
  };
  window.addEventListener('keydown', onKey, { capture: true, signal });
  window.addEventListener('pointerdown', onPress, { capture: true, signal });
  window.addEventListener('blur', onLeave, { signal });
  document.addEventListener('focusout', onLoss, { signal });
  // Each time, it would delay the news of what the keys have done.
  element.setAttribute('aria-description', KEYS);
  const forgetKeys = () => element.removeAttribute('aria-description');
  element.addEventListener('focusout', forgetKeys, { once: true, signal });
  element.addEventListener('focusin', onFocus, { signal });
  element.addEventListener('focusin', follow, { signal });
  element.addEventListener('focusin', showControl, { signal });
  const unsubscribe = canvas.subscribe(({ openings, selectedNodeIds, title, viewport }, before) => {
    if (openings !== before.openings) {
      if (isLedByKeys()) speak(`${title} is open`);
      rememberCard(undefined);
      awaitedCardId = undefined;
      // The menu or panel that opened the project closes first, and its focus would be lost with it.
      setTimeout(focusCanvasIfFree);
    }
    if (viewport.zoom !== before.viewport.zoom) measureRing();
    if (selectedNodeIds !== before.selectedNodeIds) {
      // The card may be drawn before `settle` runs. With the focus, it would take the selection back.
      if (awaitedCardId && !selectedNodeIds.includes(awaitedCardId)) awaitedCardId = undefined;
      // A single card gets the focus, so the screen reader reads it by itself.
      if (selectedNodeIds.length > 1 && isLedByKeys()) speak(describeSelection());
      queueMicrotask(settle);
    }
  });
  settle();
  return () => {
    listening.abort();
    unsubscribe();
    surface = undefined;
  };
}

/** Counts the selected nodes, after the name of the group if they are one. */
function describeSelection() {
  const { nodes, groups, selectedNodeIds } = canvas.getState();
  const count = selectedNodeIds.length;
  const group = getCommonGroup(selectedNodeIds, groups, indexNodes(nodes));
  const name = group?.nodeIds.length === count ? `${group.label}: ` : '';
  return `${name}${countWithNoun(count, 'node')} selected`;
}

function focusCanvasIfFree() {
  // On a large canvas, the person may have pressed keys before this runs.
  if (focusedCardId() || isBystander(document.activeElement)) return;
  if (!isCanvasCovered() && !isTextEntryTarget(document.activeElement)) focusCanvas();
}

/** Keeps the focus ring visible when zoomed out, where it would be thinner than a pixel. */
function measureRing() {
  const pixel = `${1 / canvas.getState().viewport.zoom}px`;
  cards.get(lastCardId() ?? '')?.style.setProperty('--screen-pixel', pixel);
}

/** Selects the node whose card gets the focus by keyboard. */
function follow({ target, relatedTarget }: FocusEvent) {
  const id = cardIdOf(target);
  const isArriving =
    lastKey === 'Tab' &&
    target !== focusedBeforeLeaving &&
    !surface?.contains(relatedTarget as Node | null);
  if (isArriving) restartTabOrderAt(id ? 'last' : 'first');
  if (isLedByKeys() && !isTextEntryTarget(target)) unmarkWords();
  if (!id) return;
  if (isArriving) return goToNode(nodeToReturnTo() ?? id);
  rememberCard(id);
  measureRing();
  const isChosen = isNodeSelected(canvas.getState(), id) || useGestures.getState().connection;
  if (isLedByKeys() && !isChosen) canvas.select([id]);
}

/** Tab also reaches controls outside the window, such as those of a large selection. */
function showControl({ target }: FocusEvent) {
  const isControl = target !== surface && !focusedCardId();
  if (isLedByKeys() && isControl && target instanceof Element) revealControl(target);
}

/** Focuses the card of the selected node, unless the person is in a text field, a menu or a panel. */
function settle() {
  const { connection, selectionBox } = useGestures.getState();
  if (!surface || connection || selectionBox || isCanvasCovered()) return;
  const { activeElement } = document;
  const isLost = !activeElement || activeElement === document.body;
  if (!isLost && (!surface.contains(activeElement) || isTextEntryTarget(activeElement))) return;
  const state = canvas.getState();
  const id = cardIdOf(activeElement);
  if (id ? isNodeSelected(state, id) : !isLost && activeElement !== surface) return;
  focusSelection();
}
