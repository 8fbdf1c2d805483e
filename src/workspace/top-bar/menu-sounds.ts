import type { MouseEvent } from 'react';
import { playClickSound, playHoverSound } from '../../ui/sounds/use-sounds.ts';

/** Parts that stay silent say so: `data-silent`, or `data-silent="hover"` where only presses sound. */
function soundingButton(target: EventTarget | null, kind: 'hover' | 'click') {
  const button = target instanceof Element && target.closest('button:enabled');
  if (!button) return undefined;
  const silent = button.closest<HTMLElement>('[data-silent]')?.dataset.silent;
  return silent === undefined || (silent === 'hover' && kind === 'click') ? button : undefined;
}

/** One pair of handlers makes every button of a bar and of its menus heard. */
export const menuSounds = {
  onClick({ target }: MouseEvent) {
    if (soundingButton(target, 'click')) playClickSound();
  },
  onMouseOver({ target, relatedTarget }: MouseEvent) {
    const button = soundingButton(target, 'hover');
    if (button && !button.contains(relatedTarget as Node | null)) playHoverSound();
  },
};
