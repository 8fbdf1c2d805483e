import type { MouseEvent } from 'react';

/** For a button that appears where another one was: the second half of a double-click isn't meant for it. */
export const ignoreDoubleClick =
  (act: () => void) =>
  ({ detail }: Pick<MouseEvent, 'detail'>) => {
    if (detail < 2) act();
  };
