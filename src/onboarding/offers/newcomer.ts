import { useStore } from 'zustand';
import { session } from '../../session/index.ts';
import { useProject } from '../../workflow/index.ts';
import { useTutorial } from '../index.ts';
import { isAccountWithinAge, NEW_ACCOUNT_MS } from './timed-notices.ts';

/** What is known of the account, for deciding whether to offer the tutorial. */
export function useNewcomer() {
  const accountId = useProject((project) => project.accountId);
  const hadCanvas = useProject((project) => project.hadCanvas);
  const createdAt = useStore(
    session.store,
    ({ firebaseUser }) => firebaseUser?.metadata.creationTime,
  );
  // The record may still be that of the previous account.
  const isRecordLoaded = useTutorial((life) => life.accountId === accountId);
  return {
    accountId,
    createdAt,
    /** Whether the account's last canvas has been opened, if there was one. */
    isRestored: hadCanvas !== undefined && isRecordLoaded,
    /** Whether the account had a saved canvas when it signed in. */
    hasSavedCanvas: hadCanvas === true,
  };
}

type Newcomer = ReturnType<typeof useNewcomer>;

export const isNewAccount = ({ createdAt }: Newcomer) =>
  isAccountWithinAge(createdAt, Date.now(), NEW_ACCOUNT_MS);

/** Whether to show the welcome: the account has no saved canvas and no finished lesson. */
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
