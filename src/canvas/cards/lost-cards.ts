import { useEffect } from 'react';
import { createWindowStore } from '../../backend/kept-for-account.ts';

/** The ids of the cards whose result can't be shown. */
const useLostCards = createWindowStore<{ ids: ReadonlySet<string> }>(() => ({ ids: new Set() }));

/** Whether the card shows that its result is missing. */
export const useIsResultLost = (id: string) => useLostCards(({ ids }) => ids.has(id));

/** Notes, for as long as this is used, that the result of a card is missing. */
export function useResultLost(id: string) {
  useEffect(() => {
    const change = (ids: Iterable<string>) => useLostCards.setState({ ids: new Set(ids) });
    change([...useLostCards.getState().ids, id]);
    return () => change([...useLostCards.getState().ids].filter((other) => other !== id));
  }, [id]);
}
