import { readMenuSoundSettings } from '../ui/sounds/menu-sound-settings.ts';
import { playSuccessCue } from '../ui/sounds/ui-cues.ts';
import { playClickSound } from '../ui/sounds/use-sounds.ts';
import { cardChromeOf } from './cards/card-chrome.ts';
import { indexNodes } from './model/node-index.ts';
import { type CanvasState, canvas, isAtWork } from './store.ts';

/** What the canvas lets one hear: a finished generation, and a node that opens its panel. */
export const soundCanvas = () =>
  canvas.subscribe((state, before) => {
    if (state.generation !== before.generation) return;
    if (state.nodes !== before.nodes && hasFinished(state, before)) playSuccessCue();
    const hasOpened = state.selectedNodeIds !== before.selectedNodeIds && opensPanel(state, before);
    if (hasOpened && readMenuSoundSettings().nodeOpenSoundEnabled) playClickSound();
  });

function opensPanel({ selectedNodeIds: [id, ...others], nodes }: CanvasState, before: CanvasState) {
  const node = id && others.length === 0 && indexNodes(nodes).get(id);
  if (!node || (before.selectedNodeIds.length === 1 && before.selectedNodeIds[0] === id)) {
    return false;
  }
  const circumstances = { isAlone: true, isSuppressed: false, showsVideoFrame: false };
  return cardChromeOf(node, circumstances) === 'panel';
}

function hasFinished(state: CanvasState, before: CanvasState) {
  const index = indexNodes(before.nodes);
  return state.nodes.some((node) => {
    const earlier = index.get(node.id);
    return node.status === 'success' && earlier !== undefined && isAtWork(earlier);
  });
}
