import { useEffect, useEffectEvent } from 'react';
import { isOnlySelected, useScene } from '../../document/store.ts';

/** Calls the function when somebody goes on elsewhere, so that not only this node is selected any more. */
export function useLeaving(id: string, leave: () => void) {
  const isHere = useScene((state) => isOnlySelected(state, id));
  const onLeave = useEffectEvent(leave);
  useEffect(() => {
    if (!isHere) onLeave();
  }, [isHere]);
}
