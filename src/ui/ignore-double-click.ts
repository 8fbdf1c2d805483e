import type { MouseEvent } from 'react';

/**
 * Ignores the second click of a double click, for a button that appears where another one was, or that would
 * take back what the first click has done.
 */
export const ignoreDoubleClick =
  (act: () => void) =>
  ({ detail }: Pick<MouseEvent, 'detail'>) => {
    if (detail < 2) act();
  };
