import { useEffect, useEffectEvent } from 'react';
import { isOnlySelected, useScene } from '../../document/store.ts';
import { cardOf } from '../focus/card-focus.ts';

/**
 * Calls the function when somebody goes on elsewhere: when not only this node is selected any more, or at a
 * press outside its card, which may order something that is made from it.
 */
export function useLeaving(id: string, leave: () => void) {
  const isHere = useScene((state) => isOnlySelected(state, id));
  const onLeave = useEffectEvent(leave);
  useEffect(() => {
    if (!isHere) return onLeave();
    const onPress = ({ button, target }: PointerEvent) => {
      if (button === 0 && !cardOf(id)?.contains(target as Node)) onLeave();
    };
    window.addEventListener('pointerdown', onPress, { capture: true });
    return () => window.removeEventListener('pointerdown', onPress, { capture: true });
  }, [id, isHere]);
}
