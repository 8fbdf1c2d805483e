import { useDeferredValue } from 'react';

const BEGINNING = 24;

/**
 * The items of a long list. Its beginning is drawn at once, and the rest whenever the window has nothing
 * else to do.
 */
export const useBeginningFirst = <Item>(items: readonly Item[]) =>
  useDeferredValue(items, items.slice(0, BEGINNING));
