import { useEffect, useState } from 'react';
import { messageOf } from '../../shared/failure.ts';
import { callShell } from './shell.ts';

export interface BackendState {
  kind: 'starting' | 'ready' | 'not-running';
  /** Why the backend isn't running. */
  reason?: string;
}

const ASK_AGAIN = 15_000;
/** How long a running backend can take to answer before it counts as starting, in ms. */
const ANSWERS_WITHIN = 400;

/** What was known last, for a display that comes back. */
let known: BackendState = { kind: 'starting' };

/** Whether the backend is running. Asking for its address also starts it if necessary. */
export function useBackendState() {
  const [state, setState] = useState(known);
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new attempt asks at once.
  useEffect(() => {
    let isOver = false;
    let next: ReturnType<typeof setTimeout>;

    async function ask() {
      const slow = setTimeout(
        () => setState(({ reason }) => ({ kind: 'starting', reason })),
        ANSWERS_WITHIN,
      );
      const answer = await callShell('backend-address').then(
        (): BackendState => ({ kind: 'ready' }),
        (error): BackendState => ({ kind: 'not-running', reason: messageOf(error) }),
      );
      clearTimeout(slow);
      known = answer;
      if (isOver) return;
      setState(answer);
      next = setTimeout(ask, ASK_AGAIN);
    }

    ask();
    return () => {
      isOver = true;
      clearTimeout(next);
    };
  }, [attempt]);

  return {
    ...state,
    tryAgain() {
      setState({ kind: 'starting' });
      setAttempt((count) => count + 1);
    },
  };
}
