import type { MouseEvent } from 'react';

/** Ignores the second click of a double click, for a button that appears where another one was. */
export const ignoreDoubleClick =
  (act: () => void) =>
  ({ detail }: Pick<MouseEvent, 'detail'>) => {
    if (detail < 2) act();
  };
