import { useCallback, useSyncExternalStore } from 'react';
import { canvas } from '../../document/store.ts';
import { onFrame } from '../gestures/on-frame.ts';

/** More than these at once would hold up the frame in which a large selection is made. */
const CARDS_A_FRAME = 50;

/** The cards on the page, by the ids of their nodes, with whoever shows there that they are selected. */
const cards = new Map<string, Set<() => void>>();
/** The selected nodes as their cards know them. */
let shown = new Set<string>();

const follow = onFrame(() => {
  const selected = new Set(canvas.getState().selectedNodeIds);
  const changed = [...cards.keys()].filter((id) => shown.has(id) !== selected.has(id));
  const late = changed.slice(CARDS_A_FRAME);
  shown = selected;
  for (const id of late) if (!shown.delete(id)) shown.add(id);
  for (const id of changed.slice(0, CARDS_A_FRAME)) {
    for (const show of [...(cards.get(id) ?? [])]) show();
  }
  if (late.length > 0) follow.ask();
});

canvas.subscribe(({ selectedNodeIds }, before) => {
  if (selectedNodeIds === before.selectedNodeIds) return;
  follow.ask();
  follow.flush();
});

/** Whether the card of a node shows that it is selected. Of many, some do a few frames later. */
export function useIsSelected(id: string) {
  const subscribe = useCallback(
    (show: () => void) => {
      const own = cards.get(id) ?? new Set();
      cards.set(id, own.add(show));
      return () => {
        own.delete(show);
        if (own.size === 0 && cards.get(id) === own) cards.delete(id);
      };
    },
    [id],
  );
  return useSyncExternalStore(subscribe, () => shown.has(id));
}
