import { readMenuSoundSettings } from '../ui/sounds/menu-sound-settings.ts';
import { playClickSound } from '../ui/sounds/use-sounds.ts';
import { cardChromeOf } from './cards/card-chrome.ts';
import { type CanvasState, canvas } from './store.ts';

/** Lets one hear that a node has opened its panel. */
export const soundNodes = () =>
  canvas.subscribe((state, before) => {
    if (state.selectedNodeIds === before.selectedNodeIds) return;
    const hasOpened = panelOf(state) !== undefined && panelOf(state) !== panelOf(before);
    if (hasOpened && readMenuSoundSettings().nodeOpenSoundEnabled) playClickSound();
  });

function panelOf({ selectedNodeIds: [id, ...others] }: CanvasState) {
  const node = others.length === 0 ? canvas.getNode(id ?? '') : undefined;
  const circumstances = { isAlone: true, isSuppressed: false, showsVideoFrame: false };
  return node && cardChromeOf(node, circumstances) === 'panel' ? id : undefined;
}
