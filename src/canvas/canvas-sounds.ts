/*
 * Watches two stores, the canvas selection and the reference edit, and clicks when either one
 * brings up something new. The setting is read at each event, so switching the sound off works at
 * once. Both subscriptions last until the returned function is called.
 */
import { type CanvasState, canvas } from '../document/store.ts';
import { readMenuSoundSettings } from '../ui/sounds/menu-sound-settings.ts';
import { playClickSound } from '../ui/sounds/use-sounds.ts';
import { cardChromeOf } from './cards/card-chrome.ts';
import { useReferenceEdit } from './references/reference-edit.ts';

/** Plays a sound when a node's panel opens. */
export function playNodeSounds() {
  const sound = () => readMenuSoundSettings().nodeOpenSoundEnabled && playClickSound();
  const stops = [
    canvas.subscribe((state, before) => {
      if (state.selectedNodeIds === before.selectedNodeIds) return;
      // Going from one panel to another sounds too, since the ids differ. Adding a second node to
      // the selection gives undefined and stays silent.
      if (panelOf(state) !== undefined && panelOf(state) !== panelOf(before)) sound();
    }),
    useReferenceEdit.subscribe((edit, last) => {
      if (edit.before && edit.before !== last.before) sound();
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

function panelOf({ selectedNodeIds: [id, ...others] }: CanvasState) {
  const node = others.length === 0 ? canvas.getNode(id ?? '') : undefined;
  const circumstances = { isAlone: true, suppressNodeChrome: false, isEdited: false };
  return node && cardChromeOf(node, circumstances) === 'panel' ? id : undefined;
}
