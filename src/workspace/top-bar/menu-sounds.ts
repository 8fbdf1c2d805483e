import type { MouseEvent } from 'react';
import { playClickSound, playHoverSound } from '../../ui/sounds/use-sounds.ts';

/**
 * The button that should make a sound. Elements with `data-silent` make none; with `data-silent="hover"`
 * only clicks sound.
 */
function soundingButton(target: EventTarget | null, kind: 'hover' | 'click') {
  const button = target instanceof Element && target.closest('button:enabled');
  if (!button) return undefined;
  const silent = button.closest<HTMLElement>('[data-silent]')?.dataset.silent;
  return silent === undefined || (silent === 'hover' && kind === 'click') ? button : undefined;
}

/** Event handlers that add sounds to all buttons of a bar and its menus. */
export const menuSounds = {
  onClick({ target }: MouseEvent) {
    if (soundingButton(target, 'click')) playClickSound();
  },
  onMouseOver({ target, relatedTarget }: MouseEvent) {
    const button = soundingButton(target, 'hover');
    if (button && !button.contains(relatedTarget as Node | null)) playHoverSound();
  },
};
