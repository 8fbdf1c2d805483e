import { useCallback, useSyncExternalStore } from 'react';
import { canvas } from '../../document/store.ts';
import { onFrame } from '../surface/on-frame.ts';

/**
 * How many cards change their selected look in one frame; more would delay the frame of a large
 * selection.
 */
const CARDS_A_FRAME = 50;

/** For each node id, the functions that render its card again when its selection changes. */
const cards = new Map<string, Set<() => void>>();
/** The ids of the nodes whose cards look selected now. It may lag behind the canvas. */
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

/**
 * Whether the card of a node looks selected. In a large selection, some cards follow a few frames later.
 */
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
