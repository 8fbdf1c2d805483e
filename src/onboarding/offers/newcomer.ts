import { useStore } from 'zustand';
import { useCanvas } from '../../document/store.ts';
import { session } from '../../session/index.ts';
import { useProject } from '../../workflow/index.ts';
import { useTutorial } from '../index.ts';
import { isAccountWithinAge, NEW_ACCOUNT_MS } from './timed-notices.ts';

/** Who is on the canvas, as far as that decides whether they are shown around. */
export function useNewcomer() {
  const accountId = useProject((project) => project.accountId);
  const hadCanvas = useProject((project) => project.hadCanvas);
  const createdAt = useStore(
    session.store,
    ({ firebaseUser }) => firebaseUser?.metadata.creationTime,
  );
  // The lessons of the account before count for nothing.
  const isRecordLoaded = useTutorial((life) => life.accountId === accountId);
  return {
    accountId,
    createdAt,
    /** The last canvas of the account is open again, if it had one. */
    isRestored: hadCanvas !== undefined && isRecordLoaded,
    /** As it was when the account came. */
    hasSavedCanvas: hadCanvas === true,
  };
}

export type Newcomer = ReturnType<typeof useNewcomer>;

export const isNewAccount = ({ createdAt }: Newcomer) =>
  isAccountWithinAge(createdAt, Date.now(), NEW_ACCOUNT_MS);

/** The canvas that lies open is the one of the lesson. */
export function useIsPracticing() {
  const practiceId = useTutorial((life) => life.practiceId);
  return useCanvas(({ workflowId }) => workflowId !== undefined && workflowId === practiceId);
}

/** Nothing is made yet, and nothing was taught. */
export function useIsWelcomeDue() {
  const newcomer = useNewcomer();
  const isUntaught = useTutorial(
    ({ record, isWelcomeDismissed }) =>
      record.state.status === 'not_started' && !isWelcomeDismissed,
  );
  const { accountId, isRestored, hasSavedCanvas } = newcomer;
  return (
    Boolean(accountId) && isRestored && !hasSavedCanvas && isUntaught && isNewAccount(newcomer)
  );
}
